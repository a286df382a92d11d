import type { Rgb } from '../records.ts';
import type { Vector } from '../vectors.ts';

/**
 * A body as files of other programs describe it, with curves and surfaces in their own terms. Lengths are millimetres,
 * angles radians, and axes unit vectors at right angles.
 */
export interface BodyRecord {
  readonly vertices: readonly Vector[];
  readonly curves: readonly CurveData[];
  readonly edges: readonly EdgeData[];
  readonly surfaces: readonly SurfaceData[];
  readonly faces: readonly FaceData[];
  readonly shells: readonly ShellData[];
}

export interface EdgeData {
  readonly curve: number;
  readonly v0: number;
  /** The same as `v0` for a closed edge. */
  readonly v1: number;
  /** Whether the edge runs along its curve. */
  readonly same_sense: boolean;
}

/** The loop's face is on the left of the edges, for someone who stands on the outside. */
export type LoopData =
  | {
      readonly edges: readonly (readonly [edge: number, forward: boolean])[];
      /** Whether the file says that it is the face's border, not a hole. */
      readonly outer: boolean;
    }
  | { readonly vertex: number; readonly outer: false };

export interface FaceData {
  readonly surface: number;
  /** Whether the surface's normal points out of the body. */
  readonly same_sense: boolean;
  readonly loops: readonly LoopData[];
  readonly name: string;
  readonly color?: Rgb | null;
}

export interface ShellData {
  readonly faces: readonly number[];
  /** Whether the file uses the shell turned round. */
  readonly reversed: boolean;
  readonly closed?: boolean;
}

interface Placed {
  readonly origin: Vector;
  readonly z: Vector;
  readonly x: Vector;
}

/** Conics run from `x` towards `z` × `x`. */
export type CurveData =
  | { readonly kind: 'line'; readonly origin: Vector; readonly direction: Vector }
  | ({ readonly kind: 'circle'; readonly radius: number } & Placed)
  | ({ readonly kind: 'ellipse'; readonly r1: number; readonly r2: number } & Placed)
  | ({ readonly kind: 'hyperbola'; readonly a: number; readonly b: number } & Placed)
  | ({ readonly kind: 'parabola'; readonly focal: number } & Placed)
  | BSplineCurveData;

export interface BSplineCurveData {
  readonly kind: 'bspline';
  readonly degree: number;
  readonly poles: readonly Vector[];
  /** Each knot as often as its multiplicity. */
  readonly knots: readonly number[];
  readonly weights: readonly number[] | null;
}

export type SurfaceData =
  | ({ readonly kind: 'plane' } & Placed)
  | ({ readonly kind: 'cylinder' | 'sphere'; readonly radius: number } & Placed)
  | ({
      readonly kind: 'cone';
      /** The radius at the origin. */
      readonly radius: number;
      readonly semi_angle: number;
    } & Placed)
  | ({ readonly kind: 'torus'; readonly major: number; readonly minor: number } & Placed)
  | {
      readonly kind: 'bspline';
      readonly u_degree: number;
      readonly v_degree: number;
      readonly nu: number;
      readonly nv: number;
      /** For each pole along u all those along v. */
      readonly poles: readonly Vector[];
      readonly u_knots: readonly number[];
      readonly v_knots: readonly number[];
      readonly weights: readonly number[] | null;
    }
  | { readonly kind: 'offset'; readonly basis: SurfaceData; readonly distance: number }
  | { readonly kind: 'extrusion'; readonly curve: CurveData; readonly vector: Vector }
  | {
      readonly kind: 'revolution';
      readonly curve: CurveData;
      readonly origin: Vector;
      readonly axis: Vector;
    };

/** What a file measures in: radians in its unit of angle, millimetres in its unit of length. */
export interface FileUnits {
  readonly angle: number;
  readonly length: number;
}
