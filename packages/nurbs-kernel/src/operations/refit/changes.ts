import type { FaceData } from '../../bodies/data.ts';
import { uvBoxOf } from '../../bodies/boxes.ts';
import { makeCompatible } from '../../curves/compatible.ts';
import type { BsplineCurve, Curve } from '../../curves/data.ts';
import { derivativesOn, pointOn } from '../../curves/evaluate.ts';
import { parallelOf as parallelCurve } from '../../curves/offset.ts';
import { type Matrix, movedCurve, movedSurface, movePoint, turnAround } from '../../placements.ts';
import { closestOnSurface } from '../../surfaces/closest.ts';
import type {
  BsplineSurface,
  Cone,
  Cylinder,
  Extrusion,
  Frame,
  Range,
  Surface,
} from '../../surfaces/data.ts';
import { evaluateSurface, normalOfSurface, pointOnSurface } from '../../surfaces/evaluate.ts';
import { isOnFarSide } from '../../surfaces/far-side.ts';
import { add, combine, cross, dot, norm, scaled, subtract, type Vector } from '../../vectors.ts';

/** What becomes of a face's surface. */
export interface Change {
  readonly surface: Surface;
  /** How it turned and shifted, where that is all. */
  readonly moves: Matrix | null;
  /** Where a point of the old surface went. */
  image(point: Vector): Vector;
}

/** A face that can't be changed so, with the reason. */
export type Refusal = 'collapse' | 'offset' | 'flat' | 'unsupported';

export const movedBy = (surface: Surface, moves: Matrix): Change => ({
  surface: movedSurface(surface, moves),
  moves,
  image: (point) => movePoint(moves, point),
});

/** The face pushed out of the body along its normals, or into it. */
export function offsetBy(face: FaceData, outward: number): Change | Refusal {
  const { surface } = face;
  const distance = face.natural ? outward : -outward;
  if (surface.kind === 'plane') {
    const { x, y } = surface.frame;
    return movedBy(surface, shiftBy(scaled(cross(x, y), distance)));
  }
  const offset = parallelOf(surface, distance, uvBoxOf(face).v);
  if (!offset) return 'collapse';
  if (!('frame' in surface) && !isSameWayRound(face, offset)) return 'offset';
  return {
    surface: offset,
    moves: null,
    image(point) {
      const { u, v, point: on } = closestOnSurface(surface, point);
      return add(on, scaled(normalOfSurface(surface, u, v), distance));
    },
  };
}

const shiftBy = ([x, y, z]: Vector): Matrix => [1, 0, 0, x, 0, 1, 0, y, 0, 0, 1, z, 0, 0, 0, 1];

/** The surface at a distance along its own normal, over the same u and v. */
function parallelOf(
  surface: Exclude<Surface, { kind: 'plane' }>,
  distance: number,
  usedV: Range,
): Surface | null {
  switch (surface.kind) {
    case 'cylinder':
    case 'sphere': {
      const radius = surface.radius + distance * handOf(surface.frame);
      return radius > LEAST ? { ...surface, radius } : null;
    }
    case 'torus': {
      const minor = surface.minor + distance * handOf(surface.frame);
      return minor > LEAST ? { ...surface, minor } : null;
    }
    case 'cone': {
      const { frame, halfAngle, radius } = surface;
      const away = distance * handOf(frame) * (isOnFarSide(surface) ? -1 : 1);
      const origin = add(frame.origin, scaled(frame.z, -away * Math.sin(halfAngle)));
      const wider = radius + away * Math.cos(halfAngle);
      return withRadius({ ...surface, frame: { ...frame, origin } }, wider);
    }
    case 'offset': {
      const total = surface.distance + distance;
      return Math.abs(total) <= LEAST ? surface.basis : { ...surface, distance: total };
    }
    case 'extrusion': {
      const { curve, direction } = surface;
      if (!isSquareTo(curve, direction)) {
        const [from, to] = usedV;
        return {
          kind: 'offset',
          basis: surface,
          distance,
          u: surface.u,
          v: [2 * from - to, 2 * to - from],
        };
      }
      const parallel = parallelCurve(curve, direction, -distance, FIT).curve;
      return parallel && { ...surface, curve: parallel };
    }
    default:
      return { kind: 'offset', basis: surface, distance, u: surface.u, v: surface.v };
  }
}

const LEAST = 1e-9;
const FIT = 1e-8;

/** Whether a curve lies in a plane that a direction is square to. */
function isSquareTo(curve: Curve, direction: Vector): boolean {
  const heights = [0, 0.15, 0.4, 0.65, 0.9, 1].map((share) =>
    dot(pointOn(curve, curve.from + share * (curve.to - curve.from)), direction),
  );
  return Math.max(...heights) - Math.min(...heights) <= 1e-9 * Math.max(1, Math.abs(heights[0]!));
}

/** The hand of a frame: 1, or −1 after a mirroring. */
const handOf = ({ x, y, z }: Frame): number => Math.sign(dot(cross(x, y), z));

/** OpenCascade refuses cones whose radius at the origin is 0 or less, so the origin moves up or down the axis. */
function withRadius(cone: Cone, radius: number): Cone {
  if (radius > LEAST) return { ...cone, radius };
  const { frame, halfAngle } = cone;
  const least = 1;
  const height = (least - radius) / Math.tan(halfAngle);
  return {
    ...cone,
    frame: { ...frame, origin: add(frame.origin, scaled(frame.z, height)) },
    radius: least,
  };
}

/** A surface that was pushed past a tight bend has its normals turned over there. */
function isSameWayRound(face: FaceData, now: Surface): boolean {
  const { u, v } = uvBoxOf(face);
  const facing = (surface: Surface, at: readonly [number, number]) => {
    const on = evaluateSurface(surface, ...at, 1);
    return cross(on.u, on.v);
  };
  return SHARES.every((i) =>
    SHARES.every((j) => {
      const at = [u[0] + i * (u[1] - u[0]), v[0] + j * (v[1] - v[0])] as const;
      return dot(facing(face.surface, at), facing(now, at)) > 0;
    }),
  );
}

const SHARES = [0.02, 0.25, 0.5, 0.75, 0.98];

/**
 * The face turned around where it crosses a plane, so that it leans towards the plane's normal by an angle in radians
 * more than before.
 */
export function leaningBy(
  face: FaceData,
  origin: Vector,
  pull: Vector,
  angle: number,
): Change | Refusal {
  const { surface, natural } = face;
  const heightOf = (point: Vector) => dot(subtract(point, origin), pull);
  if (surface.kind === 'plane') {
    const { frame } = surface;
    const own = cross(frame.x, frame.y);
    const normal = natural ? own : scaled(own, -1);
    const across = cross(normal, pull);
    const slope = norm(across);
    if (slope < FLAT) return 'flat';
    const uphill = combine(pull, -dot(normal, pull), normal, 0, normal);
    const pivot = combine(frame.origin, -heightOf(frame.origin) / slope ** 2, uphill, 0, uphill);
    return movedBy(surface, turnAround(pivot, scaled(across, 1 / slope), angle));
  }
  if (surface.kind === 'extrusion') return leaningWall(face, surface, heightOf, pull, angle);
  if (surface.kind !== 'cylinder' && surface.kind !== 'cone') return 'unsupported';
  return leaningAround(surface, natural, heightOf, pull, angle);
}

const FLAT = 1e-6;

function leaningAround(
  surface: Cylinder | Cone,
  natural: boolean,
  heightOf: (point: Vector) => number,
  pull: Vector,
  angle: number,
): Change | Refusal {
  const { frame } = surface;
  const along = dot(frame.z, pull);
  if (Math.abs(Math.abs(along) - 1) > 1e-9 || (surface.kind === 'cone' && isOnFarSide(surface))) {
    return 'unsupported';
  }
  const way = Math.sign(along);
  const facesOut = natural === handOf(frame) > 0;
  const before = surface.kind === 'cone' ? surface.halfAngle : 0;
  const halfAngle = before - (facesOut ? way : -way) * angle;
  if (Math.abs(halfAngle) >= Math.PI / 2 - FLAT) return 'flat';
  // Where the neutral plane crosses the axis, the radius stays.
  const toPlane = -heightOf(frame.origin) * way;
  const radius = surface.radius + toPlane * Math.tan(before);
  if (!(radius > LEAST)) return 'unsupported'; // the face doesn't reach the plane: its tip lies between
  const pivot: Frame = { ...frame, origin: add(frame.origin, scaled(frame.z, toPlane)) };
  const ranges = { u: surface.u, v: [-Infinity, Infinity] as const };
  const now: Surface =
    Math.abs(halfAngle) <= 1e-12
      ? { kind: 'cylinder', frame: pivot, radius, ...ranges }
      : { kind: 'cone', frame: pivot, radius, halfAngle, ...ranges };
  return {
    surface: now,
    moves: null,
    image(point) {
      const offset = subtract(point, pivot.origin);
      const height = dot(offset, frame.z);
      const away = subtract(offset, scaled(frame.z, height));
      const share = (radius + height * Math.tan(halfAngle)) / norm(away);
      return combine(pivot.origin, height, frame.z, share, away);
    },
  };
}

/** A wall along any flat curve: straight lines from its outline on the plane, each leaning square to the curve. */
function leaningWall(
  face: FaceData,
  surface: Extrusion,
  heightOf: (point: Vector) => number,
  pull: Vector,
  angle: number,
): Change | Refusal {
  const { curve, direction } = surface;
  const way = dot(direction, pull);
  if (Math.abs(Math.abs(way) - 1) > 1e-9 || !isSquareTo(curve, pull)) return 'unsupported';
  const { u, v } = uvBoxOf(face);
  const margin = 0.1 * (v[1] - v[0]);
  const ends = [v[0] - margin, v[1] + margin] as const;
  const leans = Math.tan(angle) * (facesLeft(face, curve, pull, u) ? -1 : 1);
  const base = heightOf(pointOn(curve, curve.from));
  const outlines = ends.map((at) => {
    const aside = leans * (base + at * way);
    const { curve: parallel } = parallelCurve(curve, pull, aside, FIT);
    return parallel && movedCurve(parallel, shiftBy(scaled(direction, at)));
  });
  const [low, high] = outlines;
  if (!low || !high) return 'collapse';
  const [first, second] = makeCompatible([low, high]) as [BsplineCurve, BsplineCurve];
  const span = curve.to - curve.from;
  const wall: BsplineSurface = {
    kind: 'bspline',
    degreeU: first.degree,
    degreeV: 1,
    knotsU: first.knots.map((knot) => curve.from + span * knot),
    knotsV: [ends[0], ends[0], ends[1], ends[1]],
    poles: first.poles.flatMap((pole, at) => [pole, second.poles[at]!]),
    weights: null,
    periodicU: false,
    periodicV: false,
    u: [curve.from, curve.to],
    v: ends,
  };
  return {
    surface: wall,
    moves: null,
    image(point) {
      const on = closestOnSurface(surface, point);
      return pointOnSurface(wall, on.u, on.v);
    },
  };
}

/** Whether the outside of a wall is to the left of its outline, as seen from the tip of the normal. */
function facesLeft(face: FaceData, curve: Curve, pull: Vector, [from, to]: Range): boolean {
  const at = (from + to) / 2;
  const left = cross(pull, derivativesOn(curve, at, 1)[1]!);
  const own = normalOfSurface(face.surface, at, uvBoxOf(face).v[0]);
  return dot(left, own) > 0 === face.natural;
}
