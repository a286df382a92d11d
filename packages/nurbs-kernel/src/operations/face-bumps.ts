import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { uvBoxOf } from '../bodies/boxes.ts';
import type { Body } from '../bodies/body.ts';
import type { FaceData } from '../bodies/data.ts';
import { withSurface } from '../bodies/new-surface.ts';
import { regionOf } from '../bodies/uv-region.ts';
import type { FaceBumpCalls, KernelFace, Point } from '../contract.ts';
import { findSpan } from '../curves/basis.ts';
import { pointOn } from '../curves/evaluate.ts';
import { grevillePlaces } from '../curves/interpolate.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import type { BsplineSurface, Range } from '../surfaces/data.ts';
import { evaluateSurface, pointOnSurface } from '../surfaces/evaluate.ts';
import { elevatedAlong, refinedAlong, splineOver } from '../surfaces/rows.ts';
import {
  add,
  combine,
  cross,
  distance,
  dot,
  norm,
  perpendicular,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';

/**
 * Moving a part of one face while its edges and all other faces stay. The face's surface gets more control points there,
 * and those whose influence ends within the part move.
 */
export function faceBumpCalls({ oc, bodies }: Kernel): FaceBumpCalls {
  const change = (id: number, item: KernelFace, to: (face: FaceData) => Bump) => {
    const body = bodies.get(id);
    const face = item.body === id ? body.data.faces[item.index] : undefined;
    if (!face) throw invalidInput('the face belongs to another body');
    return bodies.add(bumped(oc, body, item.index, to(face)));
  };
  return {
    push_face: (id, item, at, move, normal, radius, level, shrinks) =>
      change(id, item, (face) => {
        for (let reach = radius; ; reach *= 0.9) {
          const bump = pushed(face, at, move, normal, reach, level);
          const isFree = !movesRim(face, bump);
          if (isFree) return bump;
          if (!shrinks || reach < radius / 4) {
            throw invalidInput(
              `an edge of the face, which stays where it is, lies within ${radius} of the point`,
            );
          }
        }
      }),
    warp_face: (id, item, region, move, level) =>
      change(id, item, (face) => moved(face, region, level, (pole) => add(pole, move))),
    flatten_face: (id, item, region, origin, normal, level) =>
      change(id, item, (face) => {
        const across = unit(normal);
        const ontoPlane = (pole: Vector) =>
          subtract(pole, scaled(across, dot(subtract(pole, origin), across)));
        return moved(face, region, level, ontoPlane);
      }),
  };
}

/** A surface with some of its poles moved, and which ones these are. */
interface Bump {
  readonly surface: BsplineSurface;
  readonly isMoved: (pole: number) => boolean;
}

function bumped(oc: OpenCascadeInstance, body: Body, face: number, bump: Bump): Body {
  if (movesRim(body.data.faces[face]!, bump)) {
    throw invalidInput('the region reaches an edge of the face, which stays where it is');
  }
  return withSurface(oc, body, face, { surface: bump.surface });
}

const RIM_PLACES = 200; // along each edge

function movesRim({ loops }: FaceData, { surface, isMoved }: Bump): boolean {
  const { degreeU, degreeV, knotsU, knotsV } = surface;
  const countV = knotsV.length - degreeV - 1;
  return loops.flat().some(({ uv }) =>
    Array.from({ length: RIM_PLACES + 1 }, (_, at) => {
      const [u, v] = pointOn(uv, uv.from + ((uv.to - uv.from) * at) / RIM_PLACES);
      return [findSpan(degreeU, knotsU, u), findSpan(degreeV, knotsV, v)] as const;
    }).some(([spanU, spanV]) => {
      for (let i = spanU - degreeU; i <= spanU; i += 1) {
        for (let j = spanV - degreeV; j <= spanV; j += 1) if (isMoved(i * countV + j)) return true;
      }
      return false;
    }),
  );
}

// ---- a smooth bump around a point ----

const SPANS = 24; // across a bump, and across the narrow side of a region; more take long to measure
const MAX_SPANS = 96;
const HALF_SUPPORT = 2 / (SPANS / 2); // how far a pole of a cubic acts, as a share of the radius

function pushed(
  face: FaceData,
  at: Point,
  move: Point,
  normal: readonly number[],
  radius: number,
  level: number,
): Bump {
  const { u, v } = closestOnSurface(splineOfFace(face), at);
  const centre = evaluateSurface(face.surface, u, v, 1);
  const across = cross(centre.u, centre.v);
  const area = norm(across);
  if (!(area > 0)) throw invalidInput('the surface has a tip at the point');
  const reaches = [centre.v, centre.u].map((other) => (1.1 * radius * norm(other)) / area);
  const rangeU: Range = [u - reaches[0]!, u + reaches[0]!];
  const rangeV: Range = [v - reaches[1]!, v + reaches[1]!];
  const surface = withRoom(splineOfFace(face), rangeU, rangeV);
  const outward = unit(across);
  const x = perpendicular(outward);
  const y = cross(outward, x);
  const far = (place: Vector) => distance(place, centre.point);
  // How much each pole moves, then the same growing along both directions of the tangent plane.
  const shares = polesOf(surface).map(({ place, corners }): Vector => {
    const share = far(place) / (radius * (1 - HALF_SUPPORT));
    if (share >= 1 || corners.some((corner) => far(corner) > radius)) return [0, 0, 0];
    const height = (1 - share * share) ** (1 + level);
    const aside = subtract(place, centre.point);
    return [height, (height * dot(aside, x)) / radius, (height * dot(aside, y)) / radius];
  });
  const field = evaluateSurface({ ...surface, poles: shares }, u, v, 1);
  const [height, alongX, alongY] = field.point;
  if (!(height > 0)) throw noResult('the radius is too small for the face');
  const [a, b] = normal.length === 3 ? tiltOf() : [0, 0];

  /** How much the bump leans, so that the surface's normal at the point becomes the one asked for. */
  function tiltOf(): [number, number] {
    const wanted = unit(normal as unknown as Vector);
    const rise = dot(outward, wanted);
    const rows = [
      { slope: field.u, tangent: centre.u },
      { slope: field.v, tangent: centre.v },
    ].map(({ slope, tangent }) => {
      const steepness = slope[0] / height;
      return [
        rise * (slope[1] - steepness * alongX),
        rise * (slope[2] - steepness * alongY),
        -dot(tangent, wanted) - steepness * dot(move, wanted),
      ] as const;
    });
    const [[a1, b1, c1], [a2, b2, c2]] = rows as [Vector, Vector];
    const determinant = a1 * b2 - a2 * b1;
    return [(c1 * b2 - c2 * b1) / determinant, (a1 * c2 - a2 * c1) / determinant];
  }

  const lift = subtract(move, scaled(outward, a * alongX + b * alongY));
  const poles = surface.poles.map((pole, index) => {
    const [share, leanX, leanY] = shares[index]!;
    return share === 0 ? pole : combine(pole, share / height, lift, a * leanX + b * leanY, outward);
  });
  return { surface: { ...surface, poles }, isMoved: (pole) => shares[pole]![0] !== 0 };
}

// ---- a region that moves as a whole ----

/** The part of a region, from its border to where it is widest, in which it joins what stays. */
const JOINING = 0.4;

/** How far a region has moved at a share of the way through its border, by how smoothly it joins what stays. */
const PROFILES = [
  (s: number) => s * (2 - s),
  (s: number) => s * s * (3 - 2 * s),
  (s: number) => s ** 3 * (10 - 15 * s + 6 * s * s),
] as const;

function moved(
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

type UV = readonly [u: number, v: number];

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

// ---- surfaces with room for changes ----

const splineOfFace = (face: FaceData): BsplineSurface => {
  const { u, v } = uvBoxOf(face);
  return splineOver(face.surface, u, v);
};

/** The surface, at least cubic, with even spans across a range of u and of v: as long along both, if it can be. */
function withRoom(surface: BsplineSurface, rangeU: Range, rangeV: Range): BsplineSurface {
  const smooth = elevatedAlong(elevatedAlong(surface, 'u', 3), 'v', 3);
  const middleOf = ([from, to]: Range) => (from + to) / 2;
  const centre = evaluateSurface(smooth, middleOf(rangeU), middleOf(rangeV), 1);
  const sizeU = norm(centre.u) * (rangeU[1] - rangeU[0]);
  const sizeV = norm(centre.v) * (rangeV[1] - rangeV[0]);
  const added = ([from, to]: Range, size: number, knots: readonly number[]) => {
    const spans = Math.min(Math.ceil((SPANS * size) / Math.min(sizeU, sizeV)), MAX_SPANS);
    const span = (to - from) / spans;
    return Array.from({ length: spans + 1 }, (_, at) => from + at * span).filter(
      (knot) =>
        knot > knots[0]! &&
        knot < knots.at(-1)! &&
        knots.every((other) => Math.abs(other - knot) > span / 4),
    );
  };
  const alongU = refinedAlong(smooth, 'u', added(rangeU, sizeU, smooth.knotsU));
  return refinedAlong(alongU, 'v', added(rangeV, sizeV, smooth.knotsV));
}

/** For each pole the place on the surface that it pulls most, and the corners of what it pulls. */
function polesOf(surface: BsplineSurface) {
  const { degreeU, degreeV, knotsU, knotsV } = surface;
  const along = (degree: number, knots: readonly number[]) =>
    grevillePlaces(degree, knots).map((at, pole) => ({
      at,
      ends: [knots[pole]!, knots[pole + degree + 1]!],
    }));
  const vs = along(degreeV, knotsV);
  return along(degreeU, knotsU).flatMap((u) =>
    vs.map((v) => ({
      u: u.at,
      v: v.at,
      place: pointOnSurface(surface, u.at, v.at),
      corners: u.ends.flatMap((a) => v.ends.map((b) => pointOnSurface(surface, a, b))),
    })),
  );
}
