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
          const angle = Math.atan2(alongY * curve.y[axis], alongX * curve.x[axis]);
          return [angle, angle + Math.PI];
        })
        .map((angle) => wrapInto(angle, curve.from, curve.from + 2 * Math.PI))
        .filter((angle) => angle < curve.to);
    }
    default: {
      const { places, points } = samplesOf(curve);
      return axes.flatMap((axis) =>
        places.slice(1, -1).flatMap((_, i) => {
          const [before, here, after] = [points[i]!, points[i + 1]!, points[i + 2]!];
          const turnsBack = (here[axis] - before[axis]) * (after[axis] - here[axis]) <= 0;
          return turnsBack ? [turnBetween(curve, axis, places[i]!, places[i + 2]!)] : [];
        }),
      );
    }
  }
}

function turnBetween(curve: Curve, axis: 0 | 1 | 2, from: number, to: number): number {
  const slope = (t: number) => derivativesOn(curve, t, 1)[1]![axis];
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
