/**
 * What the kernel's callers and the files that answer them have in common: items, records that several groups of calls
 * name, and `KernelCalls`, which joins the groups.
 *
 * The raw module that `createKernelModule` gives is one flat object. `kestrelio` arranges it into a `KernelNamespace`:
 * the functions, the enumerations, and groups such as `runtime`. Lengths are millimetres, angles degrees, points and
 * directions three numbers, placements 16 numbers row by row.
 *
 * To add a call: enter it with its type in the group of the file that answers it, such as `PrimitiveCalls`, and write it
 * below. What a call can't do it refuses with `notSupported` of `runtime/failures.ts`, which tells what to do instead.
 */
import type { BodyCalls } from './bodies/calls.ts';
import type { CheckCalls } from './bodies/check.ts';
import type { DistanceCalls } from './bodies/distance.ts';
import type { EdgeAngleCalls } from './bodies/edge-angles.ts';
import type { FaceCalls } from './bodies/face-calls.ts';
import type { FileCalls } from './bodies/file-calls.ts';
import type { RecordCalls } from './bodies/from-record.ts';
import type { LocateCalls } from './bodies/locate.ts';
import type { MeasureCalls } from './bodies/measure.ts';
import type { OcctFileCalls } from './bodies/occt-files.ts';
import type { PieceCalls } from './bodies/pieces.ts';
import type { ToleranceCalls } from './bodies/tolerances.ts';
import type { TopologyCalls } from './bodies/topology.ts';
import type { CurveCalls, PositionalCurveCalls } from './curves/calls.ts';
import type { MeshCalls, PositionalMeshCalls } from './meshes/calls.ts';
import type { RayCalls } from './meshes/rays.ts';
import type { MeshWorkCalls } from './meshes/work-calls.ts';
import type { BooleanCalls } from './operations/booleans.ts';
import type { DefeatureCalls } from './operations/defeature.ts';
import type { SeamCalls } from './operations/dissolve-edges.ts';
import type { CircleCalls } from './operations/exact-circles.ts';
import type { ExtensionCalls } from './operations/extend-face.ts';
import type { FaceBumpCalls } from './operations/face-bumps.ts';
import type { FaceEditCalls } from './operations/face-edits.ts';
import type { FitCalls } from './operations/fit-surface.ts';
import type { DrawingCalls } from './operations/hidden-lines.ts';
import type { OffsetCalls } from './operations/offsets.ts';
import type { PathSweepCalls } from './operations/path-sweeps.ts';
import type { PrimitiveCalls } from './operations/primitives.ts';
import type { ProjectionCalls } from './operations/project.ts';
import type { RoundCalls } from './operations/rounds.ts';
import type { SectionCalls } from './operations/section.ts';
import type { SheetEditCalls } from './operations/sheet-edits.ts';
import type { SheetFilletCalls } from './operations/sheet-fillet.ts';
import type { SheetCalls } from './operations/sheets.ts';
import type { SkinCalls } from './operations/skin.ts';
import type { SliceCalls } from './operations/slice.ts';
import type { DeformCalls } from './operations/space-maps.ts';
import type { PositionalSweepCalls, SweepCalls } from './operations/sweeps.ts';
import type { SwingCalls } from './operations/swing.ts';
import type { TrimCalls } from './operations/trim.ts';
import type { RuntimeCalls, RuntimeGroup } from './runtime/calls.ts';
import type { MemoryFiles } from './runtime/files.ts';
import type { SurfaceCalls } from './surfaces/calls.ts';
import type { UsdCalls } from './usd/calls.ts';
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

// ---- the calls ----

/** All calls. Each group stands in the file that answers it. */
export interface KernelCalls
  extends
    RuntimeCalls,
    CurveCalls,
    SurfaceCalls,
    FaceCalls,
    TopologyCalls,
    MeasureCalls,
    LocateCalls,
    DistanceCalls,
    EdgeAngleCalls,
    BodyCalls,
    PieceCalls,
    FileCalls,
    RecordCalls,
    OcctFileCalls,
    UsdCalls,
    CheckCalls,
    ToleranceCalls,
    PrimitiveCalls,
    BooleanCalls,
    SliceCalls,
    SectionCalls,
    DrawingCalls,
    SheetCalls,
    FitCalls,
    FaceBumpCalls,
    SheetEditCalls,
    SwingCalls,
    SheetFilletCalls,
    TrimCalls,
    ProjectionCalls,
    ExtensionCalls,
    RoundCalls,
    FaceEditCalls,
    DefeatureCalls,
    CircleCalls,
    SeamCalls,
    OffsetCalls,
    SweepCalls,
    SkinCalls,
    PathSweepCalls,
    MeshCalls,
    MeshWorkCalls,
    RayCalls {}

export const enumerations = {
  BooleanOp: { UNION: 0, INTERSECTION: 1, DIFFERENCE: 2, MERGE: 3 },
  BooleanOp2D: { UNION: 0, DIFFERENCE: 1, INTERSECTION: 2 },
  OffsetType: { LEFT: 0, RIGHT: 1 },
  PolyBooleanOp: { UNION: 0, DIFFERENCE: 1, INTERSECTION: 2 },
  RoundSection: { CIRCULAR: 0, CHAMFER: 1 },
  SweepAnchor: { AT_ORIGIN: 0 },
} as const;

/** What the raw module arranges itself into. `kestrelio` calls it `k` and `ext`: some calls go by either. */
export type KernelNamespace = KernelCalls &
  typeof enumerations & {
    readonly runtime: RuntimeGroup;
    readonly deform: DeformCalls;
    readonly FS: MemoryFiles;
  };

/**
 * The parameters of the calls that take keywords: a name, or a name with its default. In the raw module these calls
 * take their arguments one by one in this order.
 */
export const signatures = {
  tessellate: [
    'brep',
    'chord_height_tolerance',
    ['curve_angle_tolerance_deg', 15],
    ['surface_angle_tolerance_deg', 15],
    ['max_edge_length', 0],
  ],
  tessellation_algorithm: [
    'brep',
    'chord_height_tolerance',
    ['surface_angle_tolerance_deg', 15],
    ['max_edge_length', 0],
  ],
  grid_deviation: [
    'face',
    'chord_height_tolerance',
    ['surface_angle_tolerance_deg', 15],
    ['max_edge_length', 0],
  ],
  tessellate_boundaries: ['brep', 'angle_tolerance_deg'],
  create_offset_profile: ['curves', 'distance', 'offset_type', ['round_corners', true]],
  create_helix: ['origin', 'height', 'start_radius', 'end_radius', 'turns', ['right_handed', true]],
  rotational_sweep: ['curves', 'origin', 'direction', 'angle', ['cap_ends', true]],
  linear_sweep: ['curves', 'direction', 'length', ['cap_ends', true]],
} as const satisfies Record<
  string,
  readonly (string | readonly [name: string, fallback: unknown])[]
>;

/** The calls as their files write them: without keywords. */
export type RawCalls = Omit<KernelCalls, keyof typeof signatures> &
  Pick<PositionalCurveCalls & PositionalMeshCalls & PositionalSweepCalls, keyof typeof signatures>;

/** One flat object: calls, members of enumerations as "BooleanOp_UNION", calls of groups as "runtime__reserve". */
export type RawModule = Readonly<Record<string, unknown>>;

/** What `createKernelModule` takes from those who have the WebAssembly of the build already. */
export interface KernelModuleOptions {
  /** Tells the address of the build's WebAssembly file. */
  locateFile?(name: string): string;
  /** Instantiates it instead, and hands the instance to `done`, now or later. */
  instantiateWasm?(
    imports: WebAssembly.Imports,
    done: (instance: WebAssembly.Instance, module: WebAssembly.Module) => void,
  ): unknown;
}

export type KernelModuleFactory = (options: KernelModuleOptions) => Promise<RawModule>;
