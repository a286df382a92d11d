import {
  add,
  combine,
  cross,
  dot,
  norm,
  perpendicular,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../../vectors.ts';
import type { Frame } from '../../surfaces/data.ts';
import { STEPS } from './rims.ts';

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
export function* clearTurns(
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

/** What a rim costs that the seam crosses away from its corners: it is divided there, and so are the faces beyond. */
const CROSSING = 1;
const TOUCH = 50;
const POLE_ON_RIM = 100;
/** What it costs where the seam leaves a hole and comes back to it: it takes a piece off the face. */
const SEPARATION = 1000;

const ON_SEAM = 1e-6; // radians
const NEAR_POLE = 0.02; // radians
const SEAMS = 24; // that are tried, beside those through corners

interface Place {
  readonly u: number;
  readonly height: number;
}

/** The turn around an axis whose seam is the least in the way. */
export function clearSeam(frame: Frame, paths: readonly (readonly Vector[])[]): Candidate {
  const { x, y, z } = frame;
  const places = paths.map((path) =>
    path.map((at) => ({ u: Math.atan2(dot(at, y), dot(at, x)), height: dot(at, z) })),
  );
  const poleCost = paths.some((path) => passesPole(path, frame)) ? POLE_ON_RIM : 0;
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

/** Whether a path comes so near to a pole that the angle around it jumps from one point to the next. */
function passesPole(path: readonly Vector[], { x, y }: Frame): boolean {
  const flat = path.map((at): Vector => [dot(at, x), dot(at, y), 0]);
  return flat.some((to, at) => {
    const from = flat.at(at - 1)!;
    const step = subtract(to, from);
    const share = Math.min(Math.max(-dot(from, step) / (dot(step, step) || 1), 0), 1);
    const away = norm(add(from, scaled(step, share)));
    return away < Math.max(NEAR_POLE, norm(step) / 4);
  });
}

/** What a seam at an angle crosses on its way from pole to pole, and below 1 how near it comes to other rims. */
function seamCost(places: readonly (readonly Place[])[], seam: number): number {
  let nearest = Math.PI;
  let touched = 0;
  const crossings = places.flatMap((path, rim) => {
    const offsets = path.map(({ u, height }, at) => ({ at, offset: wrapped(u - seam), height }));
    const beside = offsets.filter(({ offset }) => Math.abs(offset) > ON_SEAM);
    const crossed = beside.flatMap((before, at) => {
      const after = beside[(at + 1) % beside.length]!;
      const to = before.offset + wrapped(after.offset - before.offset);
      const isAtCorner = (before.at + 1) % path.length !== after.at;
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

export const wrapped = (angle: number): number =>
  angle - 2 * Math.PI * Math.round(angle / (2 * Math.PI));

export const largest = (values: readonly number[]): number =>
  values.reduce((most, value) => Math.max(most, value), 0);
