import { solve } from '../curves/interpolate-round.ts';
import {
  distance,
  dot,
  norm,
  scaled,
  subtract,
  unit,
  add,
  cross,
  type Vector,
} from '../vectors.ts';
import type { Surface } from './data.ts';
import { evaluateSurface } from './evaluate.ts';

/** A place where two surfaces meet, with its u and v on both. */
export interface Meeting {
  readonly point: Vector;
  readonly a: UV;
  readonly b: UV;
}

export type UV = readonly [u: number, v: number];

const CLOSE = 1e-11; // per millimetre of the model's size

/** The surfaces' meeting in a plane near a place, or null where the search leads nowhere. */
export function meetingInPlane(
  a: Surface,
  b: Surface,
  near: Omit<Meeting, 'point'>,
  origin: Vector,
  normal: Vector,
): Meeting | null {
  let [ua, va, ub, vb] = [...near.a, ...near.b];
  const size = Math.max(1, norm(origin));
  for (let round = 0; round < 30; round += 1) {
    const [onA, onB] = [evaluateSurface(a, ua!, va!, 1), evaluateSurface(b, ub!, vb!, 1)];
    const gap = subtract(onA.point, onB.point);
    const height = dot(subtract(onA.point, origin), normal);
    if (norm(gap) <= CLOSE * size && Math.abs(height) <= CLOSE * size) {
      return { point: onA.point, a: [ua!, va!], b: [ub!, vb!] };
    }
    // The gap closes along b's plane, and the height along a's.
    const equations = [0, 1, 2].map((axis) =>
      Float64Array.of(onA.u[axis]!, onA.v[axis]!, -onB.u[axis]!, -onB.v[axis]!),
    );
    equations.push(Float64Array.of(dot(onA.u, normal), dot(onA.v, normal), 0, 0));
    const step = solve(
      equations,
      [...gap, height].map((miss) => [-miss]),
    );
    ua! += step[0]![0]!;
    va! += step[1]![0]!;
    ub! += step[2]![0]!;
    vb! += step[3]![0]!;
    if (![ua, va, ub, vb].every(Number.isFinite)) return null;
  }
  return null;
}

/** The direction in which the surfaces' meeting runs on: across both normals. */
export function directionAt(a: Surface, b: Surface, { a: onA, b: onB }: Meeting): Vector {
  const [pointA, pointB] = [evaluateSurface(a, ...onA, 1), evaluateSurface(b, ...onB, 1)];
  return unit(cross(unit(cross(pointA.u, pointA.v)), unit(cross(pointB.u, pointB.v))));
}

export interface Trace {
  readonly places: readonly Meeting[];
  readonly closed: boolean;
}

const MAX_STEPS = 2000;
const MAX_TURN = 0.2; // radians from step to step

/**
 * The curve along which two surfaces meet, from a place of it both ways, in steps of at most a length. It ends at the
 * border of what counts as inside, or is closed.
 */
export function traceMeeting(
  a: Surface,
  b: Surface,
  start: Meeting,
  length: number,
  isInside: (place: Meeting) => boolean,
): Trace {
  const forward = follow(a, b, start, 1, length, isInside);
  if (forward.closed) return forward;
  const backward = follow(a, b, start, -1, length, isInside);
  return { places: [...backward.places.slice(1).toReversed(), ...forward.places], closed: false };
}

function follow(
  a: Surface,
  b: Surface,
  start: Meeting,
  sign: 1 | -1,
  longest: number,
  isInside: (place: Meeting) => boolean,
): Trace {
  const places = [start];
  let direction = scaled(directionAt(a, b, start), sign);
  let length = longest / 4;
  while (places.length < MAX_STEPS) {
    const last = places.at(-1)!;
    const reached = (by: number) =>
      meetingInPlane(a, b, last, add(last.point, scaled(direction, by)), direction);
    const next = reached(length);
    const onward = next && alignedWith(directionAt(a, b, next), direction);
    if (!next || !onward || dot(onward, direction) < Math.cos(MAX_TURN)) {
      length /= 2;
      if (length < longest * 1e-4) break;
      continue;
    }
    if (!isInside(next)) {
      const border = lastInside(reached, length, isInside);
      if (border && distance(border.point, last.point) > longest * 1e-6) places.push(border);
      break;
    }
    const toStart = distance(next.point, start.point);
    if (places.length > 3 && toStart < length) {
      // Around a closed surface, u and v are a turn away from where they began.
      const end = meetingInPlane(a, b, next, start.point, directionAt(a, b, start));
      if (end && distance(end.point, start.point) < length * 1e-3) {
        return { places: [...places, end], closed: true };
      }
    }
    places.push(next);
    direction = onward;
    length = Math.min(longest, length * 1.5);
  }
  return { places, closed: false };
}

const alignedWith = (vector: Vector, direction: Vector): Vector =>
  dot(vector, direction) < 0 ? scaled(vector, -1) : vector;

/** The last place along a step that still is inside. */
function lastInside(
  reached: (by: number) => Meeting | null,
  length: number,
  isInside: (place: Meeting) => boolean,
): Meeting | null {
  let best: Meeting | null = null;
  let [low, high] = [0, length];
  for (let round = 0; round < 45; round += 1) {
    const middle = (low + high) / 2;
    const place = reached(middle);
    if (place && isInside(place)) {
      best = place;
      low = middle;
    } else {
      high = middle;
    }
  }
  return best;
}
