/*
 * Turns a curve and a parameter into a point and its derivatives. Lines and conics have closed
 * formulas, while a spline sums its poles by their basis shares and, where it has weights, divides
 * the weight out afterwards. Spline calls share one scratch array, which the next call overwrites,
 * so its contents must not be kept beyond a call.
 */
import { add, combine, scaled, subtract, type Vector } from '../vectors.ts';
import { evaluateBasis } from './basis.ts';
import type { BsplineCurve, Curve } from './data.ts';

export function pointOn(curve: Curve, t: number): Vector {
  switch (curve.kind) {
    // Lines must be worked out here and not by the default branch, because derivativesOn asks this
    // function for the point of a line and the two would call each other forever.
    case 'line':
      return add(curve.origin, scaled(curve.direction, t));
    case 'circle':
      return combine(
        curve.centre,
        curve.radius * Math.cos(t),
        curve.x,
        curve.radius * Math.sin(t),
        curve.y,
      );
    default:
      return derivativesOn(curve, t, 0)[0]!;
  }
}

/** The point, then the derivatives up to the order, by the curve's own parameter. */
export function derivativesOn(curve: Curve, t: number, order: number): Vector[] {
  switch (curve.kind) {
    case 'line':
      return upTo(order, (k) => (k === 0 ? pointOn(curve, t) : k === 1 ? curve.direction : ZERO));
    case 'circle':
      return turning(curve.centre, curve.x, curve.radius, curve.y, curve.radius, t, order);
    case 'ellipse':
      return turning(curve.centre, curve.x, curve.major, curve.y, curve.minor, t, order);
    case 'hyperbola': {
      const even = [curve.major * Math.cosh(t), curve.minor * Math.sinh(t)] as const;
      const odd = [curve.major * Math.sinh(t), curve.minor * Math.cosh(t)] as const;
      return upTo(order, (k) => {
        const [x, y] = k % 2 ? odd : even;
        return combine(k ? ZERO : curve.centre, x, curve.x, y, curve.y);
      });
    }
    case 'bspline':
      return splineDerivatives(curve, t, order);
  }
}

/** The parameter's place within the knots' range of a periodic spline; of others, the parameter itself. */
export function wrapParameter(curve: BsplineCurve, t: number): number {
  if (!curve.periodic) return t;
  return wrapInto(t, curve.knots[curve.degree]!, curve.knots[curve.poles.length]!);
}

export function wrapInto(t: number, low: number, high: number): number {
  if (t >= low && t <= high) return t;
  // Whole periods are taken off or added: from 0 to 4, the parameter 9 becomes 1 and -1 becomes 3.
  // The upper end itself was returned above, so 4 stays 4 and doesn't fall back to 0.
  return t - Math.floor((t - low) / (high - low)) * (high - low);
}

/** The derivatives of A / w, from those of the weighted sum A and of the weight w. */
function divideByWeight(sums: Vector[], weights: readonly number[]): Vector[] {
  const weight = weights[0]!;
  const quotients: Vector[] = [];
  for (let k = 0; k < sums.length; k += 1) {
    // As A = w * C, the product rule gives the k-th derivative of A as a sum of binomial * w(i) *
    // C(k - i). Taking away the terms with i > 0 leaves w * C(k), which needs the lower quotients
    // first. For k = 3 the binomials run 3, 3, 1.
    let rest = sums[k]!;
    for (let i = 1, binomial = 1; i <= k; i += 1) {
      binomial = (binomial * (k - i + 1)) / i;
      rest = subtract(rest, scaled(quotients[k - i]!, binomial * weights[i]!));
    }
    quotients.push(scaled(rest, 1 / weight));
  }
  return quotients;
}

const ZERO: Vector = [0, 0, 0];

function turning(
  centre: Vector,
  x: Vector,
  alongX: number,
  y: Vector,
  alongY: number,
  t: number,
  order: number,
): Vector[] {
  const cos = Math.cos(t);
  const sin = Math.sin(t);
  return upTo(order, (k) => {
    // The derivatives repeat after four: the factor of x goes cos, -sin, -cos, sin, and that of y
    // goes sin, cos, -sin, -cos.
    const sign = k % 4 < 2 ? 1 : -1;
    return k % 2
      ? combine(ZERO, -sign * alongX * sin, x, sign * alongY * cos, y)
      : combine(k ? ZERO : centre, sign * alongX * cos, x, sign * alongY * sin, y);
  });
}

/** Like Array.from, which is many times as slow. */
function upTo(order: number, derivative: (k: number) => Vector): Vector[] {
  const derivatives = [derivative(0)];
  for (let k = 1; k <= order; k += 1) derivatives.push(derivative(k));
  return derivatives;
}

function splineDerivatives(curve: BsplineCurve, t: number, order: number): Vector[] {
  const { degree, knots, poles, weights } = curve;
  const size = degree + 1;
  // Row k holds the k-th derivatives of the degree + 1 basis functions that count at t. The array
  // only grows: degree 3 up to order 2 needs 12 numbers, which fit into the first 64.
  if (basis.length < (order + 1) * size) basis = new Float64Array((order + 1) * size);
  const shares = basis;
  const first = evaluateBasis(degree, knots, wrapParameter(curve, t), order, shares);
  const weightSums: number[] = [];
  if (weights) {
    for (let k = 0; k <= order; k += 1) {
      let sum = 0;
      for (let i = 0; i < size; i += 1) {
        // The shares are weighted in place, so that the sums over the poles below are already
        // those of A, and the divisor comes from the same numbers.
        shares[k * size + i]! *= weights[first + i]!;
        sum += shares[k * size + i]!;
      }
      weightSums.push(sum);
    }
  }
  const sums = upTo(order, (k) => {
    let x = 0;
    let y = 0;
    let z = 0;
    for (let i = 0; i < size; i += 1) {
      const pole = poles[first + i]!;
      const share = shares[k * size + i]!;
      x += share * pole[0];
      y += share * pole[1];
      z += share * pole[2];
    }
    return [x, y, z];
  });
  return weights ? divideByWeight(sums, weightSums) : sums;
}

let basis = new Float64Array(64);
