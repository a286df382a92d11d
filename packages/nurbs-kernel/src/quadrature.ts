/**
 * The rule of Gauss and Kronrod with 15 places on [-1, 1]. Every second place, with weights of its own, is the rule of
 * Gauss with 7: how far the two differ tells how good the answer is.
 */
const KRONROD = [
  [0.9914553711208126, 0.022935322010529224, 0],
  [0.9491079123427585, 0.06309209262997856, 0.1294849661688697],
  [0.8648644233597691, 0.10479001032225019, 0],
  [0.7415311855993945, 0.14065325971552592, 0.27970539148927664],
  [0.5860872354676911, 0.1690047266392679, 0],
  [0.4058451513773972, 0.19035057806478542, 0.3818300505051189],
  [0.20778495500789848, 0.20443294007529889, 0],
] as const;

export const PLACES: readonly number[] = [
  ...KRONROD.map(([place]) => -place),
  0,
  ...KRONROD.map(([place]) => place).toReversed(),
];
export const WEIGHTS = symmetric(
  KRONROD.map(([, weight]) => weight),
  0.20948214108472782,
);
export const COARSE_WEIGHTS = symmetric(
  KRONROD.map(([, , weight]) => weight),
  0.4179591836734694,
);

function symmetric(side: number[], middle: number): readonly number[] {
  return [...side, middle, ...side.toReversed()];
}

/** The places and weights of the rule of Gauss with `count` places on [0, 1]: exact for polynomials up to 2 count − 1. */
export function gaussRule(count: number): GaussRule {
  return (rules[count] ??= makeRule(count));
}

export interface GaussRule {
  readonly places: readonly number[];
  readonly weights: readonly number[];
}

const rules: GaussRule[] = [];

function makeRule(count: number): GaussRule {
  const places: number[] = [];
  const weights: number[] = [];
  for (let i = 0; i < count; i += 1) {
    let x = -Math.cos((Math.PI * (i + 0.75)) / (count + 0.5));
    let slope = 1;
    for (let round = 0; round < 20; round += 1) {
      let value = x;
      let before = 1;
      for (let k = 2; k <= count; k += 1) {
        [before, value] = [value, ((2 * k - 1) * x * value - (k - 1) * before) / k];
      }
      slope = (count * (x * value - before)) / (x * x - 1);
      const step = value / slope;
      x -= step;
      if (Math.abs(step) < 1e-16) break;
    }
    places.push((1 + x) / 2);
    weights.push(1 / ((1 - x * x) * slope * slope));
  }
  return { places, weights };
}

/** Writes several values at a place at once. */
export type Integrand = (place: number, into: Float64Array) => void;

export interface Integral {
  readonly sums: Float64Array;
  /** How far each sum may be off. */
  readonly errors: Float64Array;
}

/**
 * Integrates several functions together, and halves a stretch for as long as the errors within it are too large.
 * A bend or a corner costs a few more halvings; `maxHalvings` bounds what a function that is never smooth can cost.
 */
export function integrate(
  integrand: Integrand,
  size: number,
  [from, to]: readonly [from: number, to: number],
  isFineEnough: (errors: Float64Array) => boolean,
  maxHalvings: number,
): Integral {
  const whole = applyRule(integrand, size, from, to);
  if (maxHalvings === 0 || isFineEnough(whole.errors)) return whole;
  const middle = (from + to) / 2;
  const halves = [
    integrate(integrand, size, [from, middle], isFineEnough, maxHalvings - 1),
    integrate(integrand, size, [middle, to], isFineEnough, maxHalvings - 1),
  ];
  return {
    sums: whole.sums.map((_, i) => halves[0]!.sums[i]! + halves[1]!.sums[i]!),
    errors: whole.errors.map((_, i) => halves[0]!.errors[i]! + halves[1]!.errors[i]!),
  };
}

function applyRule(integrand: Integrand, size: number, from: number, to: number): Integral {
  const sums = new Float64Array(size);
  const coarse = new Float64Array(size);
  const sizes = new Float64Array(size);
  const values = new Float64Array(size);
  const half = (to - from) / 2;
  for (let place = 0; place < PLACES.length; place += 1) {
    values.fill(0);
    integrand(from + half * (1 + PLACES[place]!), values);
    for (let i = 0; i < size; i += 1) {
      sums[i]! += WEIGHTS[place]! * values[i]!;
      coarse[i]! += COARSE_WEIGHTS[place]! * values[i]!;
      sizes[i]! += WEIGHTS[place]! * Math.abs(values[i]!);
    }
  }
  const errors = new Float64Array(size);
  for (let i = 0; i < size; i += 1) {
    const extent = Math.abs(sizes[i]! * half);
    const difference = Math.abs((sums[i]! - coarse[i]!) * half);
    // The finer rule is much better than it differs from the coarser one: the usual estimate of QUADPACK.
    const share = extent > 0 ? (200 * difference) / extent : 0;
    errors[i] = extent * Math.min(1, share * Math.sqrt(share));
    sums[i]! *= half;
  }
  return { sums, errors };
}
