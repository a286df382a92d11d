import type { Curve } from '../curves/data.ts';
import type { Vector } from '../vectors.ts';

/**
 * A surface as plain data: a shape with parameters u and v, and the ranges of them that it covers.
 * The surface of a face covers its whole shape, infinite where that is, and the face's loops tell
 * what is used of it.
 *
 * Its own normal is the derivative by u × the derivative by v.
 */
export type Surface =
  | Plane
  | Cylinder
  | Cone
  | Sphere
  | Torus
  | Extrusion
  | Revolution
  | BsplineSurface
  | OffsetSurface;

export type Range = readonly [from: number, to: number];

interface Ranges {
  readonly u: Range;
  readonly v: Range;
}

/** Perpendicular units; `z` is −(x × y) after a mirroring. */
export interface Frame {
  readonly origin: Vector;
  readonly x: Vector;
  readonly y: Vector;
  readonly z: Vector;
}

/** origin + u · x + v · y. */
export interface Plane extends Ranges {
  readonly kind: 'plane';
  readonly frame: Frame;
}

/** origin + radius · (cos u · x + sin u · y) + v · z. */
export interface Cylinder extends Ranges {
  readonly kind: 'cylinder';
  readonly frame: Frame;
  readonly radius: number;
}

/** origin + (radius + v · sin a) · (cos u · x + sin u · y) + v · cos a · z, a the half angle. */
export interface Cone extends Ranges {
  readonly kind: 'cone';
  readonly frame: Frame;
  readonly radius: number;
  /** Radians, negative where the cone narrows along z. */
  readonly halfAngle: number;
}

/** origin + radius · cos v · (cos u · x + sin u · y) + radius · sin v · z. */
export interface Sphere extends Ranges {
  readonly kind: 'sphere';
  readonly frame: Frame;
  readonly radius: number;
}

/** origin + (major + minor · cos v) · (cos u · x + sin u · y) + minor · sin v · z. */
export interface Torus extends Ranges {
  readonly kind: 'torus';
  readonly frame: Frame;
  readonly major: number;
  readonly minor: number;
}

/** curve(u) + v · direction, a unit vector. */
export interface Extrusion extends Ranges {
  readonly kind: 'extrusion';
  readonly curve: Curve;
  readonly direction: Vector;
}

/** curve(v), turned by u around the axis. */
export interface Revolution extends Ranges {
  readonly kind: 'revolution';
  readonly curve: Curve;
  readonly origin: Vector;
  /** A unit vector. */
  readonly axis: Vector;
}

/** A B-spline surface, also in place of Bézier surfaces. */
export interface BsplineSurface extends Ranges {
  readonly kind: 'bspline';
  readonly degreeU: number;
  readonly degreeV: number;
  /** Each knot as often as its multiplicity. */
  readonly knotsU: readonly number[];
  readonly knotsV: readonly number[];
  /** Row after row: the pole i along u and j along v stands at i · (poles along v) + j. */
  readonly poles: readonly Vector[];
  /** One weight for each pole, or null where all are 1. */
  readonly weights: readonly number[] | null;
  /** Whether a parameter outside the knots' range goes round, as on curves. */
  readonly periodicU: boolean;
  readonly periodicV: boolean;
}

/** basis(u, v) + distance · the basis' own unit normal. */
export interface OffsetSurface extends Ranges {
  readonly kind: 'offset';
  readonly basis: Surface;
  readonly distance: number;
}
