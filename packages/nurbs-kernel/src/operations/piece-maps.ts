import type { Point } from '../records.ts';
import {
  determinantOf,
  identity,
  isRigid,
  movedSurface,
  movePoint,
  moveVector,
} from '../placements.ts';
import type { Matrix } from '../placements.ts';
import { invalidInput } from '../runtime/failures.ts';
import type { Surface } from '../surfaces/data.ts';
import { add, combine, cross, dot, scaled, subtract, type Vector } from '../vectors.ts';
import { areParallel, planeThrough, rollMap, toFrame, unrollMap } from './bend-maps.ts';
import { latticeMap } from './lattice-map.ts';

/** One piece that holds everywhere, or several that lie one after the other along an axis. Neighbours must agree. */
export interface SpaceMapSpec {
  /** An origin and a unit direction: six numbers. */
  readonly axis?: readonly number[] | null;
  readonly pieces: readonly SpacePiece[];
}

/** A map of space. Matrices are given row by row, and directions are unit vectors. */
export type SpacePiece = {
  /** The position along the axis of the whole map where this piece ends and the next one begins. */
  readonly hi?: number;
} & (
  | { readonly kind: 'identity' }
  /** "rigid" turns and shifts; "affine" may also stretch. */
  | { readonly kind: 'rigid' | 'affine'; readonly matrix: readonly number[] }
  /** Turns points around the axis, the further along it the more: once round for each `period`. */
  | {
      readonly kind: 'twist';
      readonly origin: Point;
      readonly axis: Point;
      /** A direction at a right angle to the axis. */
      readonly mid: Point;
      readonly period: number;
    }
  /**
   * "unroll" lays flat what is wound around an axis, on the plane that touches the cylinder of `radius` where `mid`
   * points, which is at a right angle to the axis; "roll" is its reverse. The layer at `radius` keeps its length. The
   * matrix, if any, turns and shifts the result.
   */
  | {
      readonly kind: 'roll' | 'unroll';
      readonly origin: Point;
      readonly axis: Point;
      readonly mid: Point;
      readonly radius: number;
      readonly matrix?: readonly number[];
    }
  /** Control points that pull a box along, as Bernstein polynomials weigh them. Beyond the box the map goes on. */
  | {
      readonly kind: 'lattice';
      readonly origin: Point;
      readonly x: Point;
      readonly y: Point;
      readonly z: Point;
      readonly size: Point;
      /** How many points there are along x, y and z. */
      readonly counts: readonly [x: number, y: number, z: number];
      /** Three numbers for each point, from `origin` on along x, y and z. Those along z follow each other. */
      readonly points: readonly number[];
    }
);

/** What a piece does to points, and to surfaces that keep a simple form. */
export interface SpaceMap {
  /** The matrix of a piece that only turns and shifts. */
  readonly placement: Matrix | null;
  /** The degree of a piece that is a polynomial in x, y and z. */
  readonly degree?: number;
  pointAt(point: Vector): Vector;
  /** The image of a surface, `near` being a point of the face, or null where it has no simple form. */
  exactImage(surface: Surface, near: Vector): ExactImage | null;
}

export interface ExactImage {
  readonly surface: Surface;
  /** Whether the surface's own normal looks to the other side of the face now. */
  readonly isTurned: boolean;
  /** The u and v of the image of a point, which had `uv` before. Planes need none. */
  readonly uvOf?: (point: Vector, uv: Vector) => Vector;
}

/** The number of the piece that holds at a point. */
export function pieceAt({ axis, pieces }: SpaceMapSpec, point: Vector): number {
  if (!axis) return 0;
  const height = heightAlong(axis, point);
  const found = pieces.findIndex(({ hi = Infinity }) => height <= hi);
  return found < 0 ? pieces.length - 1 : found;
}

export function heightAlong([x, y, z, ...direction]: readonly number[], point: Vector): number {
  return dot(subtract(point, [x!, y!, z!]), direction as unknown as Vector);
}

export function spaceMapOf(piece: SpacePiece): SpaceMap {
  switch (piece.kind) {
    case 'identity':
      return rigidMap(identity);
    case 'rigid':
      return rigidMap(piece.matrix);
    case 'affine':
      return isRigid(piece.matrix) ? rigidMap(piece.matrix) : affineMap(piece.matrix);
    case 'twist':
      return twistMap(piece);
    case 'lattice':
      return latticeMap(piece);
    case 'roll':
    case 'unroll': {
      const { kind, origin, axis, mid, radius, matrix = identity } = piece;
      if (!(radius > 0)) throw invalidInput('the layer that keeps its length needs a radius');
      const frame = { origin, x: mid, y: cross(axis, mid), z: axis };
      const map = kind === 'roll' ? rollMap(frame, radius) : unrollMap(frame, radius);
      return matrix === identity ? map : movedAfter(map, rigidMap(matrix).placement!);
    }
  }
}

function rigidMap(matrix: Matrix): SpaceMap {
  if (!isRigid(matrix)) throw invalidInput('the matrix of a piece does more than turn and shift');
  return {
    placement: matrix,
    pointAt: (point) => movePoint(matrix, point),
    exactImage: (surface) => ({ surface: movedSurface(surface, matrix), isTurned: false }),
  };
}

function movedAfter(map: SpaceMap, matrix: Matrix): SpaceMap {
  return {
    placement: null,
    pointAt: (point) => movePoint(matrix, map.pointAt(point)),
    exactImage(surface, near) {
      const image = map.exactImage(surface, near);
      return image && { ...image, surface: movedSurface(image.surface, matrix) };
    },
  };
}

function affineMap(matrix: Matrix): SpaceMap {
  if (!(determinantOf(matrix) > 0))
    throw invalidInput('the matrix of a piece turns space inside out');
  const pointAt = (point: Vector) => movePoint(matrix, point);
  return {
    placement: null,
    degree: 1,
    pointAt,
    exactImage(surface, near) {
      if (surface.kind !== 'plane') return null;
      const { x, y } = surface.frame;
      return planeThrough(pointAt(near), cross(moveVector(matrix, x), moveVector(matrix, y)));
    },
  };
}

function twistMap({ origin, axis, mid, period }: Extract<SpacePiece, { kind: 'twist' }>): SpaceMap {
  const frame = { origin, x: mid, y: cross(axis, mid), z: axis };
  if (!(Math.abs(period) > 0)) throw invalidInput('a twist needs a period');
  const pointAt = (point: Vector): Vector => {
    const [x, y, height] = toFrame(frame, point);
    const angle = (2 * Math.PI * height) / period;
    const [cosine, sine] = [Math.cos(angle), Math.sin(angle)];
    const turned = combine(origin, x * cosine - y * sine, mid, x * sine + y * cosine, frame.y);
    return add(turned, scaled(axis, height));
  };
  return {
    placement: null,
    pointAt,
    exactImage(surface, near) {
      if (surface.kind !== 'plane') return null;
      const normal = cross(surface.frame.x, surface.frame.y);
      return areParallel(normal, axis) ? planeThrough(pointAt(near), normal) : null;
    },
  };
}
