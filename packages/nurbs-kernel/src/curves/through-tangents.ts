import { invalidInput, notSupported } from '../runtime/failures.ts';
import { add, distance, dot, scaled, subtract, unit, type Vector } from '../vectors.ts';
import { closestOnCurve } from './closest.ts';
import type { BsplineCurve } from './data.ts';
import { derivativesOn } from './evaluate.ts';

/** A place that a curve passes in a direction. */
interface Waypoint {
  readonly point: Vector;
  /** A unit vector. */
  readonly direction: Vector;
}

export function waypointsOf(
  points: readonly number[],
  directions: readonly number[],
  degree = 3,
): Waypoint[] {
  if (degree !== 3) throw notSupported(`a curve of degree ${degree} with tangents`, 'take 3');
  const triple = (numbers: readonly number[], at: number): Vector => [
    numbers[3 * at]!,
    numbers[3 * at + 1]!,
    numbers[3 * at + 2]!,
  ];
  const waypoints = Array.from({ length: points.length / 3 }, (_, at) => ({
    point: triple(points, at),
    direction: unit(triple(directions, at)),
  }));
  for (const [at, { point, direction }] of waypoints.entries()) {
    if (!(dot(direction, direction) > 0 && Number.isFinite(dot(point, point)))) {
      throw invalidInput(`point ${at + 1} needs finite numbers and a direction`);
    }
    if (at > 0 && distance(point, waypoints[at - 1]!.point) === 0) {
      throw invalidInput(`points ${at} and ${at + 1} are the same`);
    }
  }
  if (waypoints.length < 2) throw invalidInput('a curve needs two points');
  return waypoints;
}

/** Cubic pieces from point to point, which join with one direction and one speed. */
export function throughTangents(waypoints: readonly Waypoint[]): BsplineCurve {
  const poles = [waypoints[0]!.point];
  const knots = [0, 0, 0, 0];
  let place = 0;
  for (const [at, end] of waypoints.slice(1).entries()) {
    const start = waypoints[at]!;
    const reach = reachBetween(start, end);
    poles.push(
      add(start.point, scaled(start.direction, reach)),
      subtract(end.point, scaled(end.direction, reach)),
    );
    place += 3 * reach;
    knots.push(place, place);
  }
  poles.push(waypoints.at(-1)!.point);
  knots.push(place, place);
  return {
    kind: 'bspline',
    degree: 3,
    knots,
    poles,
    weights: null,
    periodic: false,
    from: 0,
    to: place,
  };
}

/** How far the inner control points lie from the ends, so that the piece is as fast in its middle as there. */
function reachBetween(start: Waypoint, end: Waypoint): number {
  const chord = subtract(end.point, start.point);
  const sum = add(start.direction, end.direction);
  const a = 16 - dot(sum, sum);
  const b = 6 * dot(chord, sum);
  return (Math.sqrt(b * b + 36 * a * dot(chord, chord)) - b) / a / 3;
}

/** The least cosine between the curve and a direction that it leaves out: about 15 degrees. */
const SAME_WAY = 0.966;

/**
 * A curve that comes within the tolerance of all points and runs in their directions. It passes some of them exactly:
 * after each the farthest that still lets those between be close enough.
 */
export function approximateTangents(
  waypoints: readonly Waypoint[],
  tolerance: number,
): [curve: BsplineCurve, deviation: number] {
  const kept = [waypoints[0]!];
  const last = waypoints.length - 1;
  let deviation = 0;
  for (let from = 0; from < last;) {
    let to = from + 1;
    let off = 0;
    const reaches = (end: number) => {
      const found = deviationBetween(waypoints, from, end, tolerance);
      if (found === null) return false;
      [to, off] = [end, found];
      return true;
    };
    let step = 2;
    while (from + step <= last && reaches(from + step)) step *= 2;
    let high = Math.min(from + step, last + 1);
    while (high - to > 1) {
      const middle = (to + high) >> 1;
      if (!reaches(middle)) high = middle;
    }
    deviation = Math.max(deviation, off);
    kept.push(waypoints[to]!);
    from = to;
  }
  return [throughTangents(kept), deviation];
}

/** How far the points between two lie off the piece that joins these, or null where that is too far. */
function deviationBetween(
  waypoints: readonly Waypoint[],
  from: number,
  to: number,
  tolerance: number,
): number | null {
  const piece = throughTangents([waypoints[from]!, waypoints[to]!]);
  let most = 0;
  for (const { point, direction } of waypoints.slice(from + 1, to)) {
    const found = closestOnCurve(piece, point);
    const along = unit(derivativesOn(piece, found.t, 1)[1]!);
    if (!(found.distance <= tolerance && dot(along, direction) >= SAME_WAY)) return null;
    most = Math.max(most, found.distance);
  }
  return most;
}
