import type { Curve } from './data.ts';

/**
 * The two parameters, and between them the knots, where a spline may bend suddenly. Between two neighbours a curve is
 * smooth, which is what rules of integration and searches count on.
 */
export function breaksBetween(curve: Curve, from: number, to: number): number[] {
  if (curve.kind !== 'bspline') return [from, to];
  return breaksOfKnots(curve.knots, curve.degree, curve.periodic, from, to);
}

export function breaksOfKnots(
  knots: readonly number[],
  degree: number,
  periodic: boolean,
  from: number,
  to: number,
): number[] {
  const last = knots.length - degree - 1;
  const low = knots[degree]!;
  const period = knots[last]! - low;
  const inner: number[] = [];
  const firstTurn = periodic ? Math.floor((from - low) / period) : 0;
  const lastTurn = periodic ? Math.floor((to - low) / period) : 0;
  const margin = 1e-12 * Math.max(1, Math.abs(from), Math.abs(to));
  for (let turn = firstTurn; turn <= lastTurn; turn += 1) {
    for (let i = degree; i <= last; i += 1) {
      const knot = knots[i]! + turn * period;
      if (knot > (inner.at(-1) ?? from) + margin && knot < to - margin) inner.push(knot);
    }
  }
  return [from, ...inner, to];
}
