// What the kernel's callers and the files that answer them have in common: items, and records that several groups name.

import type { Vector } from './vectors.ts';

export type Point = Vector;

/** Owned objects: integers above 0 that are never given twice. Whoever is given one frees it with its `delete_…`. */
export type BrepId = number;
export type CurveId = number;
export type SurfaceId = number;
export type PolyId = number;

/**
 * An item of a body, counted from 0 in the kernel's order. It isn't owned and lives as long as its body; there is one
 * object for each item, so that `===` tells whether two are the same.
 */
export interface KernelItem<Kind extends 'face' | 'edge' | 'vertex'> {
  readonly kind: Kind;
  readonly body: BrepId;
  readonly index: number;
}
export type KernelFace = KernelItem<'face'>;
export type KernelEdge = KernelItem<'edge'>;
export type KernelVertex = KernelItem<'vertex'>;

/** Tells what became of a face or edge: what descends from it carries its tag. */
export type Tag = string;

/** Fractions of red, green and blue. */
export type Rgb = readonly [red: number, green: number, blue: number];

/** The low corner, then the high one. */
export type BoxNumbers = readonly [number, number, number, number, number, number];

export type UV = readonly [u: number, v: number];

// ---- curves and surfaces as data ----

export interface Placement {
  readonly origin: Point;
  readonly x_dir: Point;
  readonly y_dir: Point;
  readonly z_dir: Point;
}

export interface NurbsCurveRecord {
  readonly degree: number;
  readonly poles: readonly Point[];
  /** Each knot as often as its multiplicity. */
  readonly knots: readonly number[];
  /** Null where all are 1. */
  readonly weights: readonly number[] | null;
}

export type CurveKind = 'line' | 'circle' | 'ellipse' | 'hyperbola' | 'bspline';

/** What `curve_data` tells: the NURBS form when it is asked for, and of B-splines; else what defines the kind. */
export type CurveRecord =
  | { readonly kind: 'line'; readonly origin: Point; readonly direction: Point }
  | { readonly kind: 'circle'; readonly placement: Placement; readonly radius: number }
  | {
      readonly kind: 'ellipse';
      readonly placement: Placement;
      /** The radius along `x_dir`. */
      readonly radius1: number;
      /** The radius along `y_dir`. */
      readonly radius2: number;
    }
  | ({ readonly kind: 'bspline' } & NurbsCurveRecord);

export interface NurbsSurfaceRecord {
  readonly u_degree: number;
  readonly v_degree: number;
  readonly u_knots: readonly number[];
  readonly v_knots: readonly number[];
  /** For each pole along u all those along v. */
  readonly poles: readonly Point[];
  readonly weights: readonly number[] | null;
}

export type SurfaceKind =
  | 'plane'
  | 'cylinder'
  | 'cone'
  | 'sphere'
  | 'torus'
  | 'extrusion'
  | 'revolution'
  | 'offset'
  | 'bspline';

/** [low u, low v] and [high u, high v]. */
export type UVDomain = readonly [low: UV, high: UV];

export type SurfaceRecord = { readonly uv_domain: UVDomain } & (
  | { readonly kind: 'plane'; readonly placement: Placement }
  | { readonly kind: 'cylinder'; readonly placement: Placement; readonly radius: number }
  | {
      readonly kind: 'cone';
      readonly placement: Placement;
      /** The radius at the placement's origin. */
      readonly radius: number;
      readonly semi_angle_deg: number;
    }
  | { readonly kind: 'sphere'; readonly placement: Placement; readonly radius: number }
  | {
      readonly kind: 'torus';
      readonly placement: Placement;
      readonly major_radius: number;
      readonly minor_radius: number;
    }
  | {
      readonly kind: 'offset';
      readonly basis: SurfaceRecord | null;
      readonly extended: SurfaceRecord | null;
      readonly distance: number;
    }
  | { readonly kind: 'extrusion'; readonly curve: CurveRecord; readonly direction: Point }
  | { readonly kind: 'revolution' }
  | ({ readonly kind: 'bspline' } & NurbsSurfaceRecord)
);

/** A place on one curve, or a stretch of it up to `end`. */
export interface CurvePlace {
  readonly t: number;
  readonly end?: number;
}

export const enumerations = {
  BooleanOp: { UNION: 0, INTERSECTION: 1, DIFFERENCE: 2, MERGE: 3 },
  BooleanOp2D: { UNION: 0, DIFFERENCE: 1, INTERSECTION: 2 },
  OffsetType: { LEFT: 0, RIGHT: 1 },
  PolyBooleanOp: { UNION: 0, DIFFERENCE: 1, INTERSECTION: 2 },
  RoundSection: { CIRCULAR: 0, CHAMFER: 1 },
  SweepAnchor: { AT_ORIGIN: 0 },
} as const;
