import { cross, dot, scaled } from '@zorlen/kinematics/vectors';
import type { Point } from './places.ts';

/** A plane that goes lengthwise through a thread. */
export interface LengthwisePlane {
  readonly origin: Point;
  readonly normal: Point;
}

/** How many places along a curve show its turns, of which there may be half as many. */
export const TURN_SAMPLE_COUNT = 401;

/**
 * Finds a plane that divides each turn of a thread, from places on its longest edge at even steps. Gives nothing for an
 * edge that doesn't turn about an axis more than once. Kernels lose faces that wind about an axis several times, and
 * none of half a turn.
 *
 * `turn` is the angle between the plane's normal and the start of the edge, in radians. The plane passes a little beside
 * the axis: round faces have seams, which often lie in a plane with it.
 */
export function planeThroughTurns(
  places: readonly Point[],
  turn: number,
): LengthwisePlane | undefined {
  // Along a helix, the second differences all point to the axis.
  const bends = places.slice(2).map((place, at) => bendOf(places[at]!, places[at + 1]!, place));
  const pairs = bends.slice(1).map((bend, at) => [bends[at]!, bend] as const);
  const sum = pairs.map(([one, next]) => cross(one, next)).reduce(add, [0, 0, 0]);
  const squares = pairs.reduce((total, [one]) => total + dot(one, one), 0);
  const pace = length(add(places[1]!, scaled(places[0]!, -1)));
  if (Math.sqrt(squares / pairs.length) < STRAIGHT * pace) return undefined; // rounding errors may turn at any angle
  const step = Math.asin(Math.min(1, length(sum) / squares)); // the angle from place to place
  if (!(step * places.length > LEAST_TURN)) return undefined;
  const axis = scaled(sum, 1 / length(sum));

  const cosine = pairs.reduce((total, [one, next]) => total + dot(one, next), 0) / squares;
  const toAxis = 0.5 / (1 - cosine);
  const center = scaled(
    bends.map((bend, at) => add(places[at + 1]!, scaled(bend, toAxis))).reduce(add, [0, 0, 0]),
    1 / bends.length,
  );
  const toStart = scaled(bends[0]!, -toAxis);
  const normal = add(scaled(toStart, Math.cos(turn)), scaled(cross(axis, toStart), Math.sin(turn)));
  const radius = length(normal);
  return { origin: add(center, scaled(normal, BESIDE)), normal: scaled(normal, 1 / radius) };
}

/** In millimetres; more than what edges are off by that were made in the plane. */
const IN_PLANE = 1e-5;

export function isInPlane({ origin, normal }: LengthwisePlane, place: Point): boolean {
  return Math.abs(dot(add(place, scaled(origin, -1)), normal)) < IN_PLANE;
}

const LEAST_TURN = 2.1 * Math.PI; // more than a circle
const BESIDE = 0.07; // of the radius
const STRAIGHT = 1e-6; // of the way from place to place; threads bend by a hundredth of it

const bendOf = (a: Point, b: Point, c: Point): Point => add(add(a, c), scaled(b, -2));
const add = (a: Point, b: Point): Point => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];
const length = (a: Point): number => Math.sqrt(dot(a, a));
