import { invalidInput } from '../runtime/failures.ts';
import { distance } from '../vectors.ts';
import { evaluateBasis } from './basis.ts';
import type { BsplineCurve, Curve } from './data.ts';
import { pointOn } from './evaluate.ts';
import { grevillePlaces, interpolate } from './interpolate.ts';
import { lengthBetween } from './length.ts';
import { nurbsFormOf } from './nurbs-form.ts';
import { fromWeighted, toWeighted, type Weighted } from './refine.ts';

const MAX_GAP = 1e-5; // what rounding and fitting leave between ends that belong together

/**
 * Curves that run end to end, as one B-spline. Its parameter is the length along it, save within a piece whose speed
 * changes; corners stay corners.
 */
export function joinCurves(curves: readonly Curve[]): BsplineCurve {
  for (const [i, curve] of curves.slice(1).entries()) {
    const gap = distance(pointOn(curves[i]!, curves[i]!.to), pointOn(curve, curve.from));
    if (gap > MAX_GAP) throw invalidInput(`the curves do not meet: they lie ${gap} mm apart`);
  }
  const forms = curves.map(nurbsFormOf);
  const degree = Math.max(...forms.map((form) => form.degree));
  const knots: number[] = [];
  const poles: Weighted[] = [];
  let length = 0;
  for (const [i, form] of forms.entries()) {
    const piece = elevate(form, degree);
    const end = length + lengthBetween(curves[i]!, curves[i]!.from, curves[i]!.to);
    const place = (knot: number) =>
      length + ((knot - piece.from) / (piece.to - piece.from)) * (end - length);
    const weighted = toWeighted(piece.poles, piece.weights);
    // Weights may be scaled together: the piece takes over the one that the last ended with.
    const factor = (poles.at(-1)?.[3] ?? weighted[0]![3]) / weighted[0]![3];
    const scaled = weighted.map(([x, y, z, w]): Weighted => [
      x * factor,
      y * factor,
      z * factor,
      w * factor,
    ]);
    poles.push(...(i === 0 ? scaled : scaled.slice(1)));
    if (i === 0) knots.push(...piece.knots.slice(0, degree + 1).map(place));
    knots.push(...piece.knots.slice(degree + 1, -1).map(place));
    length = end;
  }
  knots.push(length);
  const form = fromWeighted(poles);
  return { kind: 'bspline', degree, knots, ...form, periodic: false, from: 0, to: length };
}

/** The same curve, with the same parameter, as a spline of a higher degree. */
export function elevate(curve: BsplineCurve, degree: number): BsplineCurve {
  const steps = degree - curve.degree;
  if (steps <= 0) return curve;
  const knots = withHigherDegree(curve.knots, steps);
  const places = grevillePlaces(degree, knots);
  const weighted = toWeighted(curve.poles, curve.weights);
  const basis = new Float64Array(curve.degree + 1);
  const values = places.map((place) => {
    const first = evaluateBasis(curve.degree, curve.knots, place, 0, basis);
    return [0, 1, 2, 3].map((axis) =>
      basis.reduce((sum, share, i) => sum + share * weighted[first + i]![axis]!, 0),
    );
  });
  const poles = interpolate(degree, knots, places, values) as unknown as Weighted[];
  return { ...curve, degree, knots, ...fromWeighted(poles) };
}

/** The knots that a spline needs when its degree rises by `steps`: each as often again. */
export function withHigherDegree(knots: readonly number[], steps: number): number[] {
  return knots.flatMap((knot, at) =>
    knot === knots[at + 1] ? [knot] : Array.from({ length: steps + 1 }, () => knot),
  );
}
