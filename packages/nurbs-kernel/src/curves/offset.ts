import { invalidInput, noResult } from '../runtime/failures.ts';
import { add, cross, distance, dot, scaled, unit, type Vector } from '../vectors.ts';
import { curvatureAt, tightestBends } from './bends.ts';
import { breaksBetween } from './breaks.ts';
import type { Curve } from './data.ts';
import { derivativesOn, pointOn } from './evaluate.ts';
import { fitCurve } from './fit.ts';

/** A parallel curve with how far it lies off the distance asked for, or the parameter where it would fold over itself. */
export type Parallel =
  | { readonly curve: Curve; readonly deviation: number }
  | { readonly curve: null; readonly fold: number };

/** The parallel of a flat curve at a distance to its left, as seen from the tip of `normal`. */
export function parallelOf(
  curve: Curve,
  normal: Vector,
  aside: number,
  tolerance: number,
): Parallel {
  if (!Number.isFinite(aside)) throw invalidInput('an offset needs a distance');
  const up = unit(normal);
  const leftAt = (t: number) => cross(up, unit(derivativesOn(curve, t, 1)[1]!));
  const breaks = breaksBetween(curve, curve.from, curve.to);
  // Where the curve bends towards that side, the parallel is shorter, down to a point at the centre of the bend.
  const shrinkage = (t: number) => aside * dot(curvatureAt(curve, t), leftAt(t));
  const places = [...breaks, ...tightestBends(curve, curve.from, curve.to)];
  const worst = places.reduce((a, b) => (shrinkage(b) > shrinkage(a) ? b : a));
  if (shrinkage(worst) > 1 - 1e-9) return { curve: null, fold: worst };

  const pointAt = (t: number) => add(pointOn(curve, t), scaled(leftAt(t), aside));
  const fitted = fitCurve(pointAt, breaks, tolerance);
  if (!fitted) throw noResult('the curve has a corner, or bends too suddenly');
  const checks = breaks.slice(1).flatMap((end, i) => {
    const start = breaks[i]!;
    return Array.from({ length: 33 }, (_, k) => start + ((end - start) * (k + 0.5)) / 33);
  });
  const deviation = Math.max(...checks.map((t) => distance(pointOn(fitted, t), pointAt(t))));
  return { curve: fitted, deviation };
}

/** The curve with each point moved along tangent × reference. Unlike a parallel it may fold over itself. */
export function offsetInSpace(
  curve: Curve,
  aside: number,
  reference: Vector,
  tolerance: number,
): Curve {
  const pointAt = (t: number) => {
    const [point, tangent] = derivativesOn(curve, t, 1);
    return add(point!, scaled(unit(cross(tangent!, reference)), aside));
  };
  const fitted = fitCurve(pointAt, breaksBetween(curve, curve.from, curve.to), tolerance);
  if (!fitted) throw noResult('the curve has a corner, or bends too suddenly');
  return fitted;
}
