import type { FaceData } from '../bodies/data.ts';
import { regionOf, type UV } from '../bodies/uv-region.ts';
import { pointOn } from '../curves/evaluate.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import type { BsplineSurface, Range } from '../surfaces/data.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { add, distance, dot, scaled, subtract, type Vector } from '../vectors.ts';
import type { Bump } from './face-bumps.ts';
import { polesOf, splineOfFace, withRoom } from './pole-room.ts';

/** The part of a region, from its border to where it is widest, in which it joins what stays. */
const JOINING = 0.4;

/** How far a region has moved at a share of the way through its border, by how smoothly it joins what stays. */
const PROFILES = [
  (s: number) => s * (2 - s),
  (s: number) => s * s * (3 - 2 * s),
  (s: number) => s ** 3 * (10 - 15 * s + 6 * s * s),
] as const;

/** A face with a region of it moved, each pole to its image, while its edges stay. */
export function withRegionMoved(
  face: FaceData,
  region: readonly number[],
  level: number,
  imageOf: (pole: Vector) => Vector,
): Bump {
  const spline = splineOfFace(face);
  const corners = Array.from({ length: region.length / 3 }, (_, at) => {
    const corner: Vector = [region[3 * at]!, region[3 * at + 1]!, region[3 * at + 2]!];
    const { u, v } = closestOnSurface(spline, corner);
    return [u, v] as const;
  });
  if (
    seamsOf(face).size > 0 &&
    corners.some((end, at) => leadsAround(spline, corners.at(at - 1)!, end))
  ) {
    throw invalidInput(`the region lies across ${SEAM}`);
  }
  const rangeOf = (places: readonly number[]): Range => [Math.min(...places), Math.max(...places)];
  const surface = withRoom(
    spline,
    rangeOf(corners.map(([u]) => u)),
    rangeOf(corners.map(([, v]) => v)),
  );
  const borders = [borderOn(surface, corners), ...rimsOn(surface, face)];
  const rim = regionOf(face);
  const rooms = polesOf(surface).map(({ u, v, place, corners: pulled }) => {
    if (!isWithin(corners, u, v) || rim.classify(u, v) !== 'inside') return null;
    let depth = Infinity;
    for (const border of borders) {
      for (let at = 1; at < border.length; at += 1) {
        depth = Math.min(depth, distanceToLine(place, border[at - 1]!, border[at]!));
      }
    }
    const reach = Math.max(...pulled.map((corner) => distance(corner, place)));
    return reach < depth ? { depth, reach } : null;
  });
  // One margin for all keeps the border even where some spans are longer than others.
  const margin = rooms.reduce((most, room) => Math.max(most, room?.reach ?? 0), 0);
  const depths = rooms.map((room) => (room ? room.depth - margin : 0));
  const deepest = Math.max(...depths);
  if (!(deepest > 0)) throw noResult('the region is too narrow, or lies beside the face');
  const profile = PROFILES[level]!;
  const poles = surface.poles.map((pole, at) => {
    if (!(depths[at]! > 0)) return pole;
    const share = profile(Math.min(1, depths[at]! / (JOINING * deepest)));
    return add(scaled(pole, 1 - share), scaled(imageOf(pole), share));
  });
  return { surface: { ...surface, poles }, isMoved: (pole) => depths[pole]! > 0 };
}

/** Nobody sees a seam, so this tells how it gets out of the way. */
export const SEAM =
  'the seam of the face (where its surface closes; turn the shape, so that it lies elsewhere)';

/** The edges along which a face meets itself. */
export function seamsOf({ loops }: FaceData): ReadonlySet<number> {
  const edges = loops.flat().map(({ edge }) => edge);
  return new Set(edges.filter((edge, at) => edges.indexOf(edge) !== at));
}

/** Whether a side that is straight in u and v runs around a surface, as it does from one side of the seam to the other. */
function leadsAround(surface: BsplineSurface, [u0, v0]: UV, [u1, v1]: UV): boolean {
  const [start, middle, end] = [0, 0.5, 1].map((share) =>
    pointOnSurface(surface, u0 + share * (u1 - u0), v0 + share * (v1 - v0)),
  ) as [Vector, Vector, Vector];
  const straight = scaled(add(start, end), 0.5);
  return distance(middle, straight) > distance(start, end) / 2; // more than half of the way round
}

const BORDER_STEPS = 8; // along each side of a region, which is straight in u and v
const RIM_STEPS = 64; // along each curved edge of the face

function borderOn(surface: BsplineSurface, corners: readonly UV[]): Vector[] {
  const border = corners.flatMap(([u, v], at) => {
    const [nextU, nextV] = corners[(at + 1) % corners.length]!;
    return Array.from({ length: BORDER_STEPS }, (_, step) => {
      const share = step / BORDER_STEPS;
      return pointOnSurface(surface, u + share * (nextU - u), v + share * (nextV - v));
    });
  });
  return [...border, border[0]!];
}

/** The face's own edges, which stay where they are also within a region. */
function rimsOn(surface: BsplineSurface, { loops }: FaceData): Vector[][] {
  return loops.flat().map(({ uv }) => {
    const steps = uv.kind === 'line' ? BORDER_STEPS : RIM_STEPS;
    return Array.from({ length: steps + 1 }, (_, step) => {
      const [u, v] = pointOn(uv, uv.from + ((uv.to - uv.from) * step) / steps);
      return pointOnSurface(surface, u, v);
    });
  });
}

function isWithin(corners: readonly UV[], u: number, v: number): boolean {
  const crossings = corners.filter(([endU, endV], at) => {
    const [startU, startV] = corners.at(at - 1)!;
    if (startV > v === endV > v) return false;
    return u < startU + ((v - startV) / (endV - startV)) * (endU - startU);
  });
  return crossings.length % 2 === 1;
}

function distanceToLine(point: Vector, start: Vector, end: Vector): number {
  const along = subtract(end, start);
  const length = dot(along, along);
  const share = length > 0 ? dot(subtract(point, start), along) / length : 0;
  return distance(point, add(start, scaled(along, Math.min(Math.max(share, 0), 1))));
}
