/**
 * `KernelCalls` joins the groups of calls. The files that answer them import `records.ts` alone.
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
import type { enumerations } from './records.ts';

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
