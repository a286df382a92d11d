import { distance, type Vector } from '../vectors.ts';
import type { BsplineCurve } from './data.ts';
import { pointOn } from './evaluate.ts';
import { grevillePlaces, interpolate } from './interpolate.ts';

const USUAL_DEGREE = 5;
const MAX_HALVINGS = 8; // of the spans between two breaks: what needs more isn't smooth

/**
 * The spline that runs through what `pointAt` tells, within the tolerance, with the same parameter. It may bend
 * suddenly at the breaks alone, of which the first and the last are its ends. Null for what isn't smooth between them.
 */
export function fitCurve(
  pointAt: (t: number) => Vector,
  breaks: readonly number[],
  tolerance: number,
  fewestSpans = 2,
  degree = USUAL_DEGREE,
): BsplineCurve | null {
  for (let halvings = 0; halvings <= MAX_HALVINGS; halvings += 1) {
    const curve = fitWith(fewestSpans * 2 ** halvings, pointAt, breaks, degree);
    const isClose = checkPlaces(curve.knots).every(
      (t) => distance(pointOn(curve, t), pointAt(t)) <= tolerance,
    );
    if (isClose) return curve;
  }
  return null;
}

function fitWith(
  spans: number,
  pointAt: (t: number) => Vector,
  breaks: readonly number[],
  degree: number,
): BsplineCurve {
  const [from, to] = [breaks[0]!, breaks.at(-1)!];
  const repeated = (knot: number, times: number) => Array.from({ length: times }, () => knot);
  const inner = breaks.slice(1).flatMap((end, index) => {
    const start = breaks[index]!;
    const even = Array.from(
      { length: spans - 1 },
      (_, i) => start + ((end - start) * (i + 1)) / spans,
    );
    return end === to ? even : [...even, ...repeated(end, degree)];
  });
  const knots = [...repeated(from, degree + 1), ...inner, ...repeated(to, degree + 1)];
  const places = grevillePlaces(degree, knots);
  const poles = interpolate(degree, knots, places, places.map(pointAt)) as unknown as Vector[];
  return {
    kind: 'bspline',
    degree,
    knots,
    poles,
    weights: null,
    periodic: false,
    from,
    to,
  };
}

/** Places within each span where a fit is checked, off those that the curve was laid through. */
export function checkPlaces(knots: readonly number[]): number[] {
  const distinct = [...new Set(knots)];
  return distinct.slice(1).flatMap((end, index) => {
    const start = distinct[index]!;
    return [0.23, 0.61, 0.87].map((share) => start + share * (end - start));
  });
}
