import { _formatG } from '../values/text.ts';

/** A point or a vector of the plane: x and y as one complex number, so that turns are products. */
export class Complex {
  readonly re: number;
  readonly im: number;

  constructor(re: number, im: number) {
    this.re = re;
    this.im = im;
  }

  add(b: Complex): Complex {
    return new Complex(this.re + b.re, this.im + b.im);
  }

  sub(b: Complex): Complex {
    return new Complex(this.re - b.re, this.im - b.im);
  }

  neg(): Complex {
    return new Complex(-this.re, -this.im);
  }

  conj(): Complex {
    return new Complex(this.re, -this.im);
  }

  mul(b: Complex): Complex {
    return new Complex(this.re * b.re - this.im * b.im, this.re * b.im + this.im * b.re);
  }

  /** The product with a real number, as that with a complex one: infinite parts make the other one NaN. */
  scale(f: number): Complex {
    return this.mul(new Complex(f, 0));
  }

  /** The quotient by Smith's method, which neither overflows nor loses digits where the plain formula does. */
  div(b: Complex): Complex {
    if (Math.abs(b.re) >= Math.abs(b.im)) {
      if (b.re === 0) throw divisionByZero();
      const ratio = b.im / b.re;
      const denom = b.re + b.im * ratio;
      return new Complex((this.re + this.im * ratio) / denom, (this.im - this.re * ratio) / denom);
    }
    if (Math.abs(b.im) >= Math.abs(b.re)) {
      const ratio = b.re / b.im;
      const denom = b.re * ratio + b.im;
      return new Complex((this.re * ratio + this.im) / denom, (this.im * ratio - this.re) / denom);
    }
    return new Complex(Number.NaN, Number.NaN);
  }

  divs(f: number): Complex {
    if (f === 0) throw divisionByZero();
    return this.div(new Complex(f, 0));
  }

  abs(): number {
    const square = this.re * this.re + this.im * this.im;
    // The plain root is ten times as fast.
    return square > 1e-280 && square < 1e280 ? Math.sqrt(square) : Math.hypot(this.re, this.im);
  }

  /** The angle from +X in radians, from −π to π. */
  phase(): number {
    return Math.atan2(this.im, this.re);
  }

  equals(b: Complex): boolean {
    return this.re === b.re && this.im === b.im;
  }

  toString(): string {
    const sign = this.im < 0 || Object.is(this.im, -0) ? '-' : '+';
    return `(${this.re}${sign}${Math.abs(this.im)}j)`;
  }
}

const divisionByZero = () => new RangeError('complex division by zero');

export const cx = (x: number, y: number): Complex => new Complex(x, y);

/** The unit vector at an angle in radians. */
export const cis = (phi: number): Complex => new Complex(Math.cos(phi), Math.sin(phi));

export const ZERO = cx(0, 0);
export const ONE = cx(1, 0);
/** Turns to the left by a right angle. */
export const J = cx(0, 1);

export const dot = (a: Complex, b: Complex): number => a.re * b.re + a.im * b.im;
/** The cross product, positive where b points to the left of a. */
export const cross = (a: Complex, b: Complex): number => a.re * b.im - a.im * b.re;

/** The vector at length 1; one without a direction stays zero. */
export function unit(z: Complex): Complex {
  const length = z.abs();
  return length === 0 ? ZERO : z.divs(length);
}

/** The remainder with the sign of the divisor. */
export function pymod(a: number, b: number): number {
  const rest = a % b;
  if (rest === 0) return b < 0 ? -0 : 0;
  return rest < 0 === b < 0 ? rest : rest + b;
}

/** Rounds to the nearest whole number, and halves to the even neighbour. */
export function pyround(x: number): number {
  const low = Math.floor(x);
  const above = x - low;
  if (above === 0.5) return low % 2 === 0 ? low : low + 1;
  return above < 0.5 ? low : low + 1;
}

/** The sum with its rounding errors added up apart, so that the area of a long loop keeps its digits. */
export function pysum(terms: Iterable<number>): number {
  let total: number | undefined;
  let correction = 0;
  for (const term of terms) {
    if (total === undefined) {
      total = term;
      continue;
    }
    const next: number = total + term;
    correction += Math.abs(total) >= Math.abs(term) ? total - next + term : term - next + total;
    total = next;
  }
  if (total === undefined) return 0;
  return correction !== 0 && Number.isFinite(correction) ? total + correction : total;
}

/** The mirror image in the line through `o` whose unit direction has the square `u2`. */
export const reflect = (p: Complex, o: Complex, u2: Complex): Complex =>
  o.add(u2.mul(p.sub(o).conj()));

export function minBy<Item>(list: readonly Item[], key: (item: Item) => number): Item {
  if (list.length === 0) throw new RangeError('an empty list has no least element');
  return list.reduce((least, item) => (key(item) < key(least) ? item : least));
}

/** A number in messages. */
export const fmt = (x: number): string => _formatG(x);

/** A point in messages. */
export const fmtPt = (z: Complex): string => `(${fmt(z.re)}, ${fmt(z.im)})`;
