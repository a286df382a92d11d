/*
 * Bounds a curve by its two ends and the places where a coordinate stops growing or shrinking,
 * since an extreme can lie nowhere else. Circles and ellipses give these places in closed form.
 * Splines are sampled first, and bisection on the first derivative then refines just the turns
 * that might leave the samples' box.
 */
import type { Vector } from '../vectors.ts';
import { samplesOf } from './closest.ts';
import type { Curve } from './data.ts';
import { derivativesOn, pointOn, wrapInto } from './evaluate.ts';

export type Box = readonly [low: Vector, high: Vector];

/** The least box around the curve's stretch. */
export function boxOfCurve(curve: Curve): Box {
  const ends = [pointOn(curve, curve.from), pointOn(curve, curve.to)];
  return boxOfPoints([...ends, ...turningPlaces(curve).map((t) => pointOn(curve, t))]);
}

/**
 * Without points the box stays inverted, `low` at Infinity and `high` at -Infinity.
 */
export function boxOfPoints(points: Iterable<Vector>): Box {
  const low: [number, number, number] = [Infinity, Infinity, Infinity];
  const high: [number, number, number] = [-Infinity, -Infinity, -Infinity];
  for (const point of points) {
    for (const axis of [0, 1, 2] as const) {
      if (point[axis] < low[axis]) low[axis] = point[axis];
      if (point[axis] > high[axis]) high[axis] = point[axis];
    }
  }
  return [low, high];
}

/** Parameters where the curve turns back along one of the axes. */
function turningPlaces(curve: Curve): number[] {
  const axes = [0, 1, 2] as const;
  switch (curve.kind) {
    case 'line':
      return [];
    case 'circle':
    case 'ellipse': {
      const [alongX, alongY] =
        curve.kind === 'circle' ? [curve.radius, curve.radius] : [curve.major, curve.minor];
      return axes
        .flatMap((axis) => {
          // The slope `alongY * y * cos - alongX * x * sin` vanishes here and half a turn on. With
          // radius 2, x = (1, 0, 0) and y = (0, 1, 0), axis 1 gives atan2(2, 0), a quarter turn.
          const angle = Math.atan2(alongY * curve.y[axis], alongX * curve.x[axis]);
          return [angle, angle + Math.PI];
        })
        .map((angle) => wrapInto(angle, curve.from, curve.from + 2 * Math.PI))
        .filter((angle) => angle < curve.to);
    }
    default:
      return axes.flatMap((axis) => splineTurns(curve, axis));
  }
}

/** The turning places of a spline that can reach beyond the samples of the curve. */
function splineTurns(curve: Curve, axis: 0 | 1 | 2): number[] {
  const { places, points } = samplesOf(curve);
  const [low, high] = boxOfPoints(points);
  const nothing = 1e-13 * Math.max(...high.map((end, at) => end - low[at]!)); // flat but for rounding
  const turns: number[] = [];
  for (let i = 1; i < points.length - 1; i += 1) {
    const here = points[i]![axis];
    const before = here - points[i - 1]![axis];
    const after = points[i + 1]![axis] - here;
    if (before * after > 0) continue;
    // Between two samples the curve goes at most about as far as they lie apart.
    const reach = 1.5 * Math.max(Math.abs(before), Math.abs(after));
    if (reach <= nothing) continue;
    // With steps of 1 and -0.5 the reach is 1.5, so a sample at 5 is skipped if the box spans 3.5
    // to 6.5. A sample that sets the box itself can't be skipped here.
    if (here + reach <= high[axis] && here - reach >= low[axis]) continue;
    turns.push(turnBetween(curve, axis, places[i - 1]!, places[i + 1]!));
  }
  return turns;
}

function turnBetween(curve: Curve, axis: 0 | 1 | 2, from: number, to: number): number {
  const slope = (t: number) => derivativesOn(curve, t, 1)[1]![axis];
  // The sign at the start lets one bisection find peaks and troughs alike.
  const rises = slope(from) > 0;
  let low = from;
  let high = to;
  while (high - low > 1e-12 * Math.max(1, Math.abs(low), Math.abs(high))) {
    const middle = (low + high) / 2;
    if (slope(middle) > 0 === rises) low = middle;
    else high = middle;
  }
  return (low + high) / 2;
}
