/*
 * Cuts the NURBS form of a curve into smooth stretches, fits each by itself and joins the results
 * end to end, so that corners lie between fits and are not rounded by them. A straight stretch
 * becomes a plain line; any other is sampled for points and directions, from which the spline is
 * fitted.
 */
import type { BsplineCurve, Curve } from './data.ts';
import { breaksBetween } from './breaks.ts';
import { pointOn } from './evaluate.ts';
import { joinCurves } from './join.ts';
import { lineBetween } from './make.ts';
import { nurbsFormOf } from './nurbs-form.ts';
import { isStraight, smoothStretches } from './smooth-stretches.ts';
import { directionAt } from './standstill.ts';
import { approximateTangents } from './through-tangents.ts';

const SAMPLES = 32; // between two knots

/** A spline of degree 3 without weights that follows a curve within the tolerance, and keeps its ends and corners. */
export function cubicAlong(curve: Curve, tolerance: number): BsplineCurve {
  return joinCurves(
    smoothStretches(nurbsFormOf(curve)).map((stretch) => {
      const { from, to } = stretch;
      if (isStraight(stretch)) return lineBetween(pointOn(stretch, from), pointOn(stretch, to));
      const waypoints = placesAlong(stretch).map((t) => {
        return { point: pointOn(stretch, t), direction: directionAt(stretch, t) };
      });
      return approximateTangents(waypoints, tolerance)[0];
    }),
  );
}

function placesAlong(curve: BsplineCurve): number[] {
  const breaks = breaksBetween(curve, curve.from, curve.to);
  // Each span gives its start and 31 places inside but not its end, which the next span gives as
  // its start. So no place comes twice, and two spans make 2 · 32 + 1 = 65 waypoints with
  // `curve.to`.
  const inner = breaks.slice(1).flatMap((end, at) => {
    const start = breaks[at]!;
    return Array.from({ length: SAMPLES }, (_, k) => start + ((end - start) * k) / SAMPLES);
  });
  return [...inner, curve.to];
}
