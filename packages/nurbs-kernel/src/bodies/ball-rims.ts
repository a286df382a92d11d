import type { Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { Frame, Sphere } from '../surfaces/data.ts';
import {
  add,
  combine,
  cross,
  dot,
  norm,
  perpendicular,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import type { Rim } from './rims.ts';

type Edges = readonly { readonly curve: Curve; readonly start: number; readonly end: number }[];

/** A face that has to be cut out of a whole ball: it is what lies to the left of its rims. */
export interface BallPiece {
  readonly area: number;
  /** How far the rims lie off the ball. */
  readonly gap: number;
  /** The ball's own axes, and others that leave its seam and poles out of the way of the rims, the best first. */
  turns(): Iterable<Frame>;
}

/**
 * A face on a ball by its rims alone. Some files tell a seam between the holes of a ball, others only the holes, and
 * OpenCascade then guesses which side of them is the face. Null where it is the whole ball, or where rims don't close.
 */
export function faceOnBall(
  surface: Sphere,
  loops: readonly Rim[],
  edges: Edges,
): { readonly surface: Sphere; readonly loops: readonly Rim[]; readonly piece?: BallPiece } | null {
  const rims = closedRims(loops.flat(), edges);
  if (!rims || rims.length === 0) return null;
  const { frame, radius } = surface;
  if (rims.length === 1 && isPatchAlongFrame(rims[0]!, edges, frame)) {
    return { surface, loops: rims };
  }
  const offsets = rims.map((rim) =>
    pointsAlong(rim, edges).map((point) => subtract(point, frame.origin)),
  );
  const gaps = offsets.flat().map((offset) => Math.abs(norm(offset) - radius));
  const paths = offsets.map((path) => path.map(unit));
  return {
    surface,
    loops: rims,
    piece: {
      area: leftOf(paths) * radius ** 2,
      gap: largest(gaps),
      turns: () => clearFrames(frame, paths, axesOf(rims, edges)),
    },
  };
}

const largest = (values: readonly number[]): number =>
  values.reduce((most, value) => Math.max(most, value), 0);

/** The rims without the seam, along which the face runs both ways. Null where one doesn't close. */
function closedRims(uses: Rim, edges: Edges): Rim[] | null {
  const counts = new Map<number, number>();
  for (const { edge } of uses) counts.set(edge, (counts.get(edge) ?? 0) + 1);
  const left = uses.filter(({ edge }) => counts.get(edge) === 1);
  const startOf = ({ edge, forward }: Rim[number]) => edges[edge]![forward ? 'start' : 'end'];
  const endOf = ({ edge, forward }: Rim[number]) => edges[edge]![forward ? 'end' : 'start'];
  const rims: Rim[] = [];
  while (left.length > 0) {
    const rim = left.splice(0, 1);
    while (endOf(rim.at(-1)!) !== startOf(rim[0]!)) {
      const next = left.findIndex((use) => startOf(use) === endOf(rim.at(-1)!));
      if (next < 0) return null;
      rim.push(...left.splice(next, 1));
    }
    rims.push(rim);
  }
  return rims;
}

/**
 * Whether a face is a small patch between exact lines in u and v, such as the rounded corner of a box. OpenCascade places
 * these on the ball by itself, and in a tenth of the time.
 */
function isPatchAlongFrame(rim: Rim, edges: Edges, { origin, x, y, z }: Frame): boolean {
  const isAlong = rim.every(({ edge }) => {
    const { curve } = edges[edge]!;
    if (curve.kind !== 'circle') return false;
    const axis = cross(curve.x, curve.y);
    const isMeridian = norm(subtract(curve.centre, origin)) < 1e-9 * curve.radius;
    return norm(cross(axis, z)) < 1e-9 || (isMeridian && Math.abs(dot(axis, z)) < 1e-9);
  });
  if (!isAlong) return false;
  const path = pointsAlong(rim, edges).map((point) => unit(subtract(point, origin)));
  if (leftOf([path]) > Math.PI) return false;
  const awayFromPoles = path.filter((point) => Math.abs(dot(point, z)) < 1 - 1e-9);
  const angles = awayFromPoles.map((point) => Math.atan2(dot(point, y), dot(point, x)));
  const around = angles.reduce((sum, to, at) => sum + wrapped(to - angles.at(at - 1)!), 0);
  return Math.abs(around) < Math.PI; // else a pole lies within
}

const wrapped = (angle: number): number => angle - 2 * Math.PI * Math.round(angle / (2 * Math.PI));

const STEPS = 16; // for each edge

/** Each edge starts at a multiple of `STEPS`. */
const pointsAlong = (rim: Rim, edges: Edges): Vector[] =>
  rim.flatMap(({ edge, forward }) => {
    const { from, to } = edges[edge]!.curve;
    return Array.from({ length: STEPS }, (_, step) => {
      const share = forward ? step / STEPS : 1 - step / STEPS;
      return pointOn(edges[edge]!.curve, from + share * (to - from));
    });
  });

/** How much of a ball of radius 1 lies to the left of all paths on it. */
function leftOf(paths: readonly (readonly Vector[])[]): number {
  const [fine, coarse] = [
    polygonsArea(paths),
    polygonsArea(paths.map((path) => path.filter((_, at) => at % 2 === 0))),
  ];
  return fine + (fine - coarse) / 3;
}

function polygonsArea(paths: readonly (readonly Vector[])[]): number {
  const whole = 4 * Math.PI;
  const areas = paths.map((path) => {
    const middle = unit(path.reduce(add));
    const triangles = path.map((to, at) => {
      const from = path.at(at - 1)!;
      const across = 1 + dot(middle, from) + dot(from, to) + dot(to, middle);
      return 2 * Math.atan2(dot(middle, cross(from, to)), across);
    });
    const area = triangles.reduce((sum, one) => sum + one);
    return area - whole * Math.floor(area / whole);
  });
  return areas.reduce((sum, area) => sum + area) - (paths.length - 1) * whole;
}

/** Round rims are exact lines in u and v of a ball that is turned like them. */
const axesOf = (rims: readonly Rim[], edges: Edges): Vector[] =>
  rims.flat().flatMap(({ edge }) => {
    const { curve } = edges[edge]!;
    return curve.kind === 'circle' ? [cross(curve.x, curve.y)] : [];
  });

const OTHER_AXES = [-1, 0, 1]
  .flatMap((x) => [-1, 0, 1].map((y): Vector => [x, y, 1]))
  .concat([
    [1, 0, 0],
    [0, 1, 0],
    [1, 1, 0],
    [1, -1, 0],
  ])
  .map(unit);

/**
 * The ball turned so that its seam and its poles are out of the way of all paths, as far as that can be. OpenCascade may
 * fail with one turn and not with the next, so that there are several, the best first.
 */
function* clearFrames(
  own: Frame,
  paths: readonly (readonly Vector[])[],
  axes: readonly Vector[],
): Generator<Frame> {
  const middles = paths.map((path) => unit(path.reduce(add))).filter((middle) => norm(middle) > 0);
  const others: Candidate[] = [];
  const isAlong = axes.some((axis) => norm(cross(axis, own.z)) < 1e-9);
  const round = isAlong ? [own.z, ...axes] : [...axes, own.z];
  for (const z of [...round, ...middles, ...OTHER_AXES]) {
    const x = z === own.z ? own.x : perpendicular(z);
    const found = clearSeam({ origin: own.origin, x, y: cross(z, x), z }, paths);
    if (found.cost < CROSSING) yield found.frame;
    else others.push(found);
  }
  for (const { frame } of others.toSorted((a, b) => a.cost - b.cost)) yield frame;
}

interface Candidate {
  readonly frame: Frame;
  readonly cost: number;
}

/** A rim that the seam crosses is divided there, and so are the faces beyond. */
const CROSSING = 1;
/** A seam that leaves a hole and comes back to it takes a piece off the face. */
const SEPARATION = 1000;
const POLE_ON_RIM = 100;
const TOUCH = 50;
const ON_SEAM = 1e-6; // radians
const NEAR_POLE = 0.02; // radians

const SEAMS = 24;

interface Place {
  readonly u: number;
  readonly height: number;
}

function clearSeam(frame: Frame, paths: readonly (readonly Vector[])[]): Candidate {
  const { x, y, z } = frame;
  const places = paths.map((path) =>
    path.map((at) => ({ u: Math.atan2(dot(at, y), dot(at, x)), height: dot(at, z) })),
  );
  const highest = largest(places.flat().map(({ height }) => Math.abs(height)));
  const poleCost = highest > Math.cos(NEAR_POLE) ? POLE_ON_RIM : 0;
  const corners = places.flatMap((path) => path.filter((_, at) => at % STEPS === 0));
  const seams = [
    0,
    ...corners.map(({ u }) => u),
    ...Array.from({ length: SEAMS }, (_, at) => (2 * Math.PI * at) / SEAMS),
  ];
  const costs = seams.map((seam) => seamCost(places, seam));
  const cost = Math.min(...costs);
  const seam = seams[costs.indexOf(cost)]!;
  const turned = seam === 0 ? x : combine([0, 0, 0], Math.cos(seam), x, Math.sin(seam), y);
  return { frame: { ...frame, x: turned, y: cross(z, turned) }, cost: cost + poleCost };
}

/** What a seam at an angle crosses on its way from pole to pole, and below 1 how near it comes to other rims. */
function seamCost(places: readonly (readonly Place[])[], seam: number): number {
  let nearest = Math.PI;
  let touched = 0;
  const crossings = places.flatMap((path, rim) => {
    const offsets = path.map(({ u, height }) => ({ offset: wrapped(u - seam), height }));
    const beside = offsets.filter(({ offset }) => Math.abs(offset) > ON_SEAM);
    const crossed = beside.flatMap((before, at) => {
      const after = beside[(at + 1) % beside.length]!;
      const to = before.offset + wrapped(after.offset - before.offset);
      const isAtCorner = offsets[(offsets.indexOf(before) + 1) % path.length] !== after;
      if (before.offset > 0 === to > 0) {
        if (isAtCorner) touched += 1;
        return [];
      }
      const share = before.offset / (before.offset - to);
      const height = before.height + share * (after.height - before.height);
      return [{ rim, height, isEastward: to > 0, isAtCorner }];
    });
    if (crossed.length === 0) {
      nearest = offsets.reduce((least, { offset }) => Math.min(least, Math.abs(offset)), nearest);
    }
    return crossed;
  });
  const upwards = crossings.toSorted((a, b) => a.height - b.height);
  // North of a rim that runs eastward lies the face.
  const isSeparating = upwards.some(
    ({ rim, isEastward }, at) => isEastward && upwards[at + 1]?.rim === rim,
  );
  const divided = crossings.filter(({ isAtCorner }) => !isAtCorner).length;
  const closeness = 0.9 * (1 - nearest / Math.PI);
  return (isSeparating ? SEPARATION : 0) + TOUCH * touched + CROSSING * divided + closeness;
}
