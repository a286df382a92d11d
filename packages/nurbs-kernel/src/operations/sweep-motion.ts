import { evaluateBasis } from '../curves/basis.ts';
import type { Curve } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { grevillePlaces, interpolate } from '../curves/interpolate.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import {
  add,
  cross,
  dot,
  norm,
  perpendicular,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { knotsFor } from './skin-surfaces.ts';

/*
 * How a profile moves along a path. A point (x, y, z) of the profile goes to c + x · a + y · b + z · d, where c, a, b and
 * d change along the path: 12 numbers, which are splines. So the surface that any spline sweeps has poles of that form.
 */

/** The 12 numbers at one place of the path. */
export type Pose = readonly number[];

/** A stretch of a motion without sudden bends, with a pose for each pole of its splines. */
export interface Stretch {
  readonly degree: number;
  readonly knots: readonly number[];
  readonly poses: readonly Pose[];
}

const DEGREE = 5;
const MAX_ROUNDS = 20;
const MAX_SPANS = 4000;
const TOLERANCE = 1e-5; // mm

/** A frame that follows a path and turns about it as little as can be. */
export type CarriedAxes = (t: number) => { readonly x: Vector; readonly z: Vector };

/**
 * Carries the axes along a path by double reflection. At the start of the path x lies as near to the given axis as it
 * can.
 */
export function carryAxes(path: Curve, xAtStart: Vector): CarriedAxes {
  const { from, to } = path;
  const spans = path.kind === 'bspline' ? new Set(path.knots).size : 4;
  const count = 64 * Math.max(4, spans);
  const placeOf = (i: number) => from + ((to - from) * i) / count;
  const tangentAt = (t: number) => {
    const speed = derivativesOn(path, t, 1)[1]!;
    if (!(norm(speed) > 0)) throw invalidInput('the path stands still on its way');
    return unit(speed);
  };
  const start = tangentAt(from);
  const across = subtract(xAtStart, scaled(start, dot(xAtStart, start)));
  let last = {
    point: pointOn(path, from),
    x: norm(across) > 1e-9 ? unit(across) : perpendicular(start),
    z: start,
  };
  const stepTo = (t: number): typeof last => {
    const point = pointOn(path, t);
    const z = tangentAt(t);
    const chord = subtract(point, last.point);
    if (norm(chord) === 0) return last;
    const x = reflected(last.x, chord);
    const turned = subtract(z, reflected(last.z, chord));
    const carried = norm(turned) > 0 ? reflected(x, turned) : x;
    return { point, x: unit(subtract(carried, scaled(z, dot(carried, z)))), z };
  };
  const table = [last];
  for (let i = 1; i <= count; i += 1) table.push((last = stepTo(placeOf(i))));
  return (t) => {
    last = table[Math.min(count, Math.max(0, Math.floor(((t - from) / (to - from)) * count)))]!;
    return stepTo(t);
  };
}

const reflected = (vector: Vector, normal: Vector): Vector =>
  subtract(vector, scaled(normal, (2 * dot(vector, normal)) / dot(normal, normal)));

/** Splines that the poses follow along a path, in stretches between its sudden bends. */
export function motionAlong(path: Curve, poseAt: (t: number) => Pose, reach: number): Stretch[] {
  const bends = bendsOf(path);
  const stretches: Stretch[] = [];
  for (const [i, to] of bends.slice(1).entries()) {
    const stretch = fitStretch(path, bends[i]!, to, poseAt, reach);
    const before = stretches.at(-1)?.poses.at(-1);
    stretches.push(before ? leadingFrom(stretch, before, 0) : stretch);
  }
  const [start, end] = [stretches[0]!.poses[0]!, stretches.at(-1)!.poses.at(-1)!];
  const isClosed = start.every(
    (value, i) => Math.abs(value - end[i]!) <= (i < 3 ? MAX_GAP : MAX_KINK),
  );
  if (isClosed) stretches.push(leadingFrom(stretches.pop()!, start, 1));
  return stretches;
}

const MAX_GAP = 1e-5; // mm
const MAX_KINK = 0.02; // radians by which a path may turn where its pieces meet smoothly

/**
 * The stretch with another pose at its start (0) or its end (1). It gives way evenly, so that walls along a path with
 * slight kinks have no gaps there.
 */
function leadingFrom({ degree, knots, poses }: Stretch, pose: Pose, end: 0 | 1): Stretch {
  const [from, to] = [knots[0]!, knots.at(-1)!];
  const old = poses.at(-end)!;
  const places = grevillePlaces(degree, knots);
  const moved = poses.map((own, at): Pose => {
    const share = end === 1 ? (places[at]! - from) / (to - from) : (to - places[at]!) / (to - from);
    return own.map((value, i) => value + share * (pose[i]! - old[i]!));
  });
  return { degree, knots, poses: moved.with(-end, pose) };
}

/** The ends of a path, and where its curvature may jump: faces end there. */
export function bendsOf(path: Curve): number[] {
  const { from, to } = path;
  if (path.kind !== 'bspline') return [from, to];
  const margin = 1e-9 * (to - from);
  const inner = [...knotCounts(path.knots)].flatMap(([knot, times]) =>
    knot > from + margin && knot < to - margin && times >= path.degree - 1 ? [knot] : [],
  );
  return [from, ...inner, to];
}

const knotCounts = (knots: readonly number[]): Map<number, number> => {
  const counts = new Map<number, number>();
  for (const knot of knots) counts.set(knot, (counts.get(knot) ?? 0) + 1);
  return counts;
};

function fitStretch(
  path: Curve,
  from: number,
  to: number,
  poseAt: (t: number) => Pose,
  reach: number,
): Stretch {
  // At its ends a stretch has the directions from within: the path may go on in another way.
  const margin = 1e-13 * (to - from);
  const within = (t: number) => poseAt(Math.min(to - margin, Math.max(from + margin, t)));
  const straight = stretchThrough(1, [from, from, to, to], within);
  if (isClose(straight, within, reach)) return straight;
  // Where the path's own bend changes suddenly, the axes do so one derivative earlier.
  const own = path.kind === 'bspline' ? knotCounts(path.knots) : new Map<number, number>();
  const breaks = [...own].flatMap(([knot, times]) =>
    knot > from && knot < to && path.kind === 'bspline'
      ? [{ knot, times: Math.min(DEGREE - 1, Math.max(1, DEGREE - path.degree + times + 1)) }]
      : [],
  );
  let spans = breaks.length > 0 ? [from, ...breaks.map(({ knot }) => knot), to] : [from, to];
  for (let round = 0; round <= MAX_ROUNDS; round += 1) {
    const knots = spans.flatMap((knot) => {
      const isEnd = knot === from || knot === to;
      const times = isEnd ? DEGREE + 1 : (breaks.find((own) => own.knot === knot)?.times ?? 1);
      return Array.from({ length: times }, () => knot);
    });
    const stretch = stretchThrough(DEGREE, knots, within);
    // Only what is still off gets more spans, since laws may change suddenly in one place.
    const isOff = spans
      .slice(1)
      .map((end, i) => !isClose(stretch, within, reach, placesBetween(spans[i]!, end)));
    if (!isOff.includes(true)) return stretch;
    spans = spans.flatMap((knot, i) => (isOff[i] ? [knot, (knot + spans[i + 1]!) / 2] : [knot]));
    if (spans.length > MAX_SPANS) break;
  }
  throw noResult('the path bends, or the profile turns or grows, too suddenly');
}

function stretchThrough(
  degree: number,
  knots: readonly number[],
  poseAt: (t: number) => Pose,
): Stretch {
  const places = grevillePlaces(degree, knots);
  return { degree, knots, poses: interpolate(degree, knots, places, places.map(poseAt)) };
}

function isClose(
  stretch: Stretch,
  poseAt: (t: number) => Pose,
  reach: number,
  places = placesWithin(stretch),
): boolean {
  return places.every((t) => {
    const wanted = poseAt(t);
    const found = poseOf(stretch, t, 0);
    return wanted.every(
      (value, i) => Math.abs(found[i]! - value) * (i < 3 ? 1 : Math.max(1, reach)) <= TOLERANCE,
    );
  });
}

export function placesWithin({ knots }: Stretch): number[] {
  const distinct = [...new Set(knots)];
  return distinct.slice(1).flatMap((end, i) => placesBetween(distinct[i]!, end));
}

const placesBetween = (start: number, end: number) =>
  [0.13, 0.37, 0.61, 0.87].map((share) => start + share * (end - start));

/** The pose at a place, or its derivative. */
export function poseOf({ degree, knots, poses }: Stretch, t: number, order: 0 | 1): Pose {
  const basis = new Float64Array(2 * (degree + 1));
  const first = evaluateBasis(degree, knots, t, order, basis);
  const shares = basis.subarray(order * (degree + 1));
  return poses[0]!.map((_, i) => {
    let sum = 0;
    for (let k = 0; k <= degree; k += 1) sum += shares[k]! * poses[first + k]![i]!;
    return sum;
  });
}

/** Where a pose puts a point; with `isMove` what a derivative of poses makes of it. */
export const placeBy = (pose: Pose, [x, y, z]: Vector): Vector =>
  [0, 1, 2].map(
    (i) => pose[i]! + x * pose[3 + i]! + y * pose[6 + i]! + z * pose[9 + i]!,
  ) as unknown as Vector;

/** A smooth function through values at rising places, between sudden bends. */
export function functionThrough(
  places: readonly number[],
  values: readonly number[],
  bends: readonly number[],
): (t: number) => number {
  const pieces = bends.slice(1).map((to, i) => {
    const from = bends[i]!;
    const margin = 1e-9 * (to - from);
    const inside = [...places.keys()].filter(
      (at) => places[at]! >= from - margin && places[at]! <= to + margin,
    );
    const own = inside.map((at) => places[at]!);
    const degree = Math.min(3, own.length - 1);
    if (degree < 1) throw invalidInput('the path needs places on each of its pieces');
    const knots = knotsFor(degree, own);
    const poses = interpolate(
      degree,
      knots,
      own,
      inside.map((at) => [values[at]!]),
    );
    return { to, stretch: { degree, knots, poses } };
  });
  return (t) => {
    const piece = pieces.find(({ to }) => t <= to) ?? pieces.at(-1)!;
    return poseOf(piece.stretch, t, 0)[0]!;
  };
}

/** The pose of axes at a point of the path, made longer by a scale. */
export function poseFrom(
  point: Vector,
  axes: readonly [Vector, Vector, Vector],
  scale: number,
): Pose {
  return [...point, ...axes.flatMap((axis) => scaled(axis, scale))];
}

/** A vector turned about a unit axis at a right angle to it. */
export const turned = (vector: Vector, axis: Vector, angle: number): Vector =>
  add(scaled(vector, Math.cos(angle)), scaled(cross(axis, vector), Math.sin(angle)));
