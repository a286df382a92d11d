import type { Vector } from '../vectors.ts';
import { findSpan } from './basis.ts';
import type { BsplineCurve } from './data.ts';

/** A pole times its weight, then the weight: what splines are linear in. */
export type Weighted = readonly [x: number, y: number, z: number, w: number];

export function toWeighted(
  poles: readonly Vector[],
  weights: readonly number[] | null,
): Weighted[] {
  return poles.map(([x, y, z], i) => {
    const w = weights ? weights[i]! : 1;
    return [x * w, y * w, z * w, w];
  });
}

export function fromWeighted(poles: readonly Weighted[]): {
  readonly poles: readonly Vector[];
  readonly weights: readonly number[] | null;
} {
  const isRational = poles.some(([, , , w]) => Math.abs(w - 1) > 1e-14);
  return {
    poles: isRational
      ? poles.map(([x, y, z, w]) => [x / w, y / w, z / w])
      : poles.map(([x, y, z]) => [x, y, z]),
    weights: isRational ? poles.map(([, , , w]) => w) : null,
  };
}

/**
 * The poles of the same function over other knots, which contain the old ones as far as they reach. Each new pole is
 * the polynomial form (the blossom) of the span where its influence begins, taken at the knots that follow.
 */
export function polesOver(
  degree: number,
  knots: readonly number[],
  poles: readonly Weighted[],
  newKnots: readonly number[],
): Weighted[] {
  return Array.from({ length: newKnots.length - degree - 1 }, (_, pole) => {
    const span = findSpan(degree, knots, newKnots[pole]!);
    let column = poles.slice(span - degree, span + 1);
    for (let level = 1; level <= degree; level += 1) {
      const at = newKnots[pole + level]!;
      column = column.slice(1).map((right, i) => {
        const low = knots[span - degree + level + i]!;
        const high = knots[span + 1 + i]!;
        return between(column[i]!, right, (at - low) / (high - low));
      });
    }
    return column[0]!;
  });
}

const between = (a: Weighted, b: Weighted, share: number): Weighted => [
  a[0] + share * (b[0] - a[0]),
  a[1] + share * (b[1] - a[1]),
  a[2] + share * (b[2] - a[2]),
  a[3] + share * (b[3] - a[3]),
];

/** The curve's own stretch alone: a spline that isn't periodic and ends where the stretch does. */
export function clampToRange(curve: BsplineCurve): BsplineCurve {
  const { degree, from, to } = curve;
  const { knots, poles, weights } = curve.periodic ? unroll(curve) : curve;
  // Ends that come from a text are rounded, and mustn't leave a sliver beside their knots.
  const margin = 1e-12 * Math.max(1, Math.abs(from), Math.abs(to));
  const inner = knots.filter((knot) => knot > from + margin && knot < to - margin);
  const ends = (knot: number) => Array.from({ length: degree + 1 }, () => knot);
  const newKnots = [...ends(from), ...inner, ...ends(to)];
  const isClamped =
    knots.length === newKnots.length &&
    knots.every((knot, i) => Math.abs(knot - newKnots[i]!) <= margin);
  const form = isClamped
    ? { poles, weights }
    : fromWeighted(polesOver(degree, knots, toWeighted(poles, weights), newKnots));
  return { kind: 'bspline', degree, knots: newKnots, ...form, periodic: false, from, to };
}

/** A periodic curve laid out over as many rounds as its stretch touches. */
function unroll({ degree, knots, poles, weights, from, to }: BsplineCurve) {
  const low = knots[degree]!;
  const high = knots[poles.length]!;
  const period = high - low;
  const firstRound = Math.floor((from - low) / period);
  const rounds = Math.max(1, Math.ceil((to - low) / period) - firstRound);
  const cycleStart = knots.indexOf(low);
  const cycle = knots.filter((knot) => knot >= low && knot < high);
  const count = rounds * cycle.length + degree;
  const spread = <Item>(items: readonly Item[]) =>
    Array.from({ length: count }, (_, i) => items[i % cycle.length]!);
  return {
    knots: Array.from({ length: count + degree + 1 }, (_, i) => {
      const place = i - cycleStart;
      const round = Math.floor(place / cycle.length);
      return cycle[place - round * cycle.length]! + (firstRound + round) * period;
    }),
    poles: spread(poles),
    weights: weights && spread(weights),
  };
}
