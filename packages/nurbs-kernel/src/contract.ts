/**
 * Every call of the kernel with its types, for those who make the calls and for those who answer them.
 *
 * The raw module that `createKernelModule` gives is one flat object. `kestrelio` arranges it into a `KernelNamespace`:
 * the functions, the enumerations, and groups such as `runtime`. Lengths are millimetres, angles degrees, points and
 * directions three numbers, placements 16 numbers row by row.
 *
 * To add a call: enter it below with its type, write it in the file of its group, and name it in the table that this
 * file hands to `module.ts`. What a call can't do it refuses with `notSupported` of `runtime/failures.ts`, which tells
 * what to do instead.
 */
import type { BodyRecord, CurveData, FileUnits, SurfaceData } from './bodies/record.ts';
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

/** Where two curves, or a curve and something else, meet. An overlapping stretch has its other end in `end`. */
export interface CurveMeeting {
  /** The parameter on the first curve, then the one on the other. */
  readonly t: readonly [number, number];
  readonly end?: readonly [number, number];
  readonly point: Point;
}

/** A place on one curve, or a stretch of it up to `end`. */
export interface CurvePlace {
  readonly t: number;
  readonly end?: number;
}

// ---- bodies as data ----

export interface DumpLoop {
  readonly outer: boolean;
  /** The edges in order around the face, the region that the face belongs to on the left: [index, runs forward]. */
  readonly edges: readonly (readonly [edge: number, forward: boolean])[];
  /** The vertex of a loop that is one point. */
  readonly vertex: number | null;
}

/** One side of a face. Its normal points away from the face, into the space on that side. */
export interface DumpUse {
  /** The shell that the side belongs to. */
  readonly shell: number | null;
  /** Whether the side's normal is the surface's own. */
  readonly same: boolean;
  readonly loops: readonly DumpLoop[];
}

export interface DumpFace {
  readonly uses: readonly DumpUse[];
  readonly uv_domain: UVDomain;
  /** The surface of the face, where geometry was asked for. */
  readonly surface?: SurfaceRecord;
}

export interface DumpEdge {
  readonly v0: number;
  readonly v1: number;
  /** The range of the edge on its curve. */
  readonly interval: readonly [number, number];
  /** The curve of the edge, where geometry was asked for. */
  readonly curve?: CurveRecord;
}

/** A space that shells bound: the outside, the material of a solid, or a cavity. */
export interface DumpRegion {
  readonly infinite: boolean;
  readonly void: boolean;
  /** The outer shell first. */
  readonly shells: readonly number[];
}

export interface BrepDump {
  readonly vertices: readonly Point[];
  readonly edges: readonly DumpEdge[];
  readonly faces: readonly DumpFace[];
  readonly shells: readonly { readonly closed: boolean }[];
  readonly regions: readonly DumpRegion[];
}

/** A shell as seen from the space that it bounds: the outside, a cavity, or a cell of material. */
export type ShellRecord =
  | { readonly kind: 'outside'; readonly faces: readonly number[] }
  | { readonly kind: 'void'; readonly faces: readonly number[]; readonly region: number }
  | { readonly kind: 'cell'; readonly faces: readonly number[]; readonly cell: number };

export interface MassRecord {
  readonly volume: number;
  readonly area: number;
  readonly origin: Point;
  readonly first_moments: Point;
  /** xx, yy, zz, yz, zx, xy. */
  readonly second_moments: readonly [number, number, number, number, number, number];
  /** The volume integrated along x, y and z: equal where the faces close up. */
  readonly field_volumes: Point;
  readonly converged: boolean;
  readonly relative_error: number;
  /** The face on which the integration gave up. */
  readonly exhausted?: number;
}

export interface NearestPoint {
  readonly distance: number;
  readonly point: Point;
  readonly face: KernelFace | null;
}

export interface NearestPair {
  readonly distance: number;
  readonly a: Point;
  readonly b: Point;
  readonly face_a: KernelFace | null;
  readonly face_b: KernelFace | null;
}

/** Where a point lies, with the number of the item that carries it, or of the cell around it; else −1. */
export type PointPlace = readonly [
  place: 'inside' | 'outside' | 'face' | 'edge' | 'vertex',
  item: number,
  cell: number,
];

/** Where a ray meets a face, which is told by its place in the list that was given. */
export interface FaceHit {
  readonly face: number;
  readonly t: number;
  readonly point: Point;
  /** The outward normal. */
  readonly normal: Point;
}

/** For each ray whether it meets a face (0 or 1, another number where nothing can be told), and the first one that it meets. */
export interface BodyHits {
  readonly found: Uint8Array;
  readonly points: Float64Array;
  readonly t: Float64Array;
  readonly normals: Float64Array;
  readonly faces: Int32Array;
}

/** For each ray the first triangle, or −1, with its distance and normal. */
export interface MeshHits {
  readonly triangles: Int32Array;
  readonly t: Float64Array;
  readonly normals: Float64Array;
}

/** Something wrong with a body, held against what it should be. */
export interface BodyReport {
  readonly kind: 'face' | 'edge' | 'vertex' | 'body';
  readonly index: number;
  readonly message: string;
  readonly value?: number;
  readonly tolerance?: number;
  /** "topological", "degenerate", "gap" or "geometric". */
  readonly category: string;
  readonly test: string;
  readonly other_kind?: 'face' | 'edge' | 'vertex';
  readonly other_index?: number;
}

/** What sewing did: whether it worked, whether a closed solid came out, edges sewn, largest vertex and edge gap. */
export type StitchResult = readonly [
  done: boolean,
  closed: boolean,
  edges: number,
  vertexGap: number,
  edgeGap: number,
];

/** What `stitch_faces` did: edges sewn and left open, the largest gaps, faces turned over, and the distance that was enough. */
export interface SewingRecord {
  readonly sewn: number;
  readonly open: number;
  readonly vertex_gap: number;
  readonly edge_gap: number;
  readonly turned: number;
  readonly tolerance: number;
}

export interface EdgeContinuityRecord {
  readonly gap: number;
  readonly tolerance: number;
  readonly angle: number;
  readonly jump: number;
  readonly curvature: number;
  readonly length: number;
  readonly gap_at: Point;
  readonly angle_at: Point;
  readonly jump_at: Point;
}

export interface FaceCurvatureRecord {
  /** The larger curvature; positive where the face curves away from its outward normal. */
  readonly k1: number;
  readonly k2: number;
  readonly d1: Point;
  readonly d2: Point;
  readonly normal: Point;
  readonly point: Point;
}

/** An entry of a part file: a body or a curve. */
export type PartItem = readonly [
  body: BrepId | null,
  curve: CurveId | null,
  name: string | null,
  color: Rgb | null,
  /** Which wire an edge belongs to; −1 for a body or a free edge. */
  wire: number,
  folds: readonly number[] | null,
];

export interface PolyArrays {
  readonly points: Float64Array;
  /** For each polygon its count of corners, then the numbers of its points. */
  readonly faces: Uint32Array;
  /** x, y and z for each corner of each polygon, when asked for. */
  readonly normals: Float32Array | null;
}

/** The principal curvatures, positive where a face curves away from its outward normal: `k1` is the larger one. */
export interface MeshCurvatures {
  readonly k1: Float64Array;
  readonly k2: Float64Array;
}

export interface TessellationOptions {
  /** The farthest that a triangle may lie off its face. */
  readonly chord_height_tolerance: number;
  readonly curve_angle_tolerance_deg?: number;
  readonly surface_angle_tolerance_deg?: number;
  /** The longest side of a triangle; 0 for no limit. */
  readonly max_edge_length?: number;
}

export interface TraceEntry {
  readonly call: string;
  readonly message: string;
}

// ---- the calls, by the file that answers them ----

/** `runtime/calls.ts`: the memory reserve, deadlines, traces, and files in memory. */
export interface RuntimeCalls {
  clear_kernel_trace(): void;
  kernel_trace(): readonly TraceEntry[];
  /** Sets the deadline in seconds from now; 0 takes it away. */
  set_deadline(seconds: number): void;
  deadline_passed(): boolean;
}

/** The group `runtime`. */
export interface RuntimeGroup {
  /** False where the memory for another step isn't there. */
  reserve(): boolean;
  /** Tells the kind ("memory", "value" or another) and the text of a native exception that `rethrow` throws. */
  exception_info(rethrow: () => unknown): readonly [kind: string, text: string] | null;
}

/** `curves/calls.ts`. A curve has a range of its own: whatever is measured or found on it lies within. */
export interface CurveCalls {
  delete_curve(curve: CurveId): void;
  /** `copy_curve` gives a curve to own, also of one that belongs to a body. */
  copy_curve(curve: CurveId): CurveId;
  create_line_segment(start: Point, end: Point): CurveId;
  /** A circle around z, from +X, counterclockwise. */
  create_circle(centre: Point, radius: number): CurveId;
  create_ellipse(centre: Point, xRadius: number, yRadius: number): CurveId;
  create_canonical_curve(
    poles: readonly Point[],
    knots: readonly number[],
    multiplicities: readonly number[],
    weights: readonly number[] | null,
    degree: number,
  ): CurveId;
  /** The arc between two angles of the ellipse. */
  ellipse_arc(ellipse: CurveId, start: number, end: number): CurveId;
  trimmed_curve(curve: CurveId, from: number, to: number): CurveId;
  /** Turns the curve round in place. */
  reverse_curve(curve: CurveId): void;
  /** Turns the curve in place, by degrees. */
  rotate(curve: CurveId, point: Point, axis: Point, angle: number): void;
  Axis2Placement(origin: Point, xDirection: Point, yDirection: Point): Placement;
  /** Moves the curve in place from the world's frame to the placement. */
  transform(curve: CurveId, placement: Placement): void;
  /** Curves that run end to end, as one B-spline. */
  join_curves(curves: readonly CurveId[]): CurveId;
  /**
   * The curve made longer by a distance: mode 0 goes on like the curve's own polynomial, 1 straight, 2 with the bend at
   * its end.
   */
  extend_curve(curve: CurveId, distance: number, atStart: boolean, mode: number): CurveId;
  /** Lines and arcs that follow the curve end to end, and how far the two are apart. */
  lines_and_arcs(
    curve: CurveId,
    tolerance: number,
  ): {
    readonly pieces: readonly {
      readonly kind: 'line' | 'arc';
      readonly start: Point;
      readonly mid: Point;
      readonly end: Point;
    }[];
    readonly deviation: number;
  };
  /** The curve with its ends moved and turned, and how far they are from there. An empty list leaves what it stands for. */
  deform_ends(
    curve: CurveId,
    start: readonly number[],
    end: readonly number[],
    startDirection: readonly number[],
    endDirection: readonly number[],
  ): readonly [curve: CurveId, miss: number];
  /** A helix around z from +X, rising from the origin: within 1e-4 mm. Its radius runs evenly from one to the other. */
  create_helix(
    origin: Point,
    height: number,
    startRadius: number,
    endRadius: number,
    turns: number,
    options: { readonly right_handed: boolean },
  ): CurveId;
  /**
   * The curve with each point moved by a distance along tangent × reference, with the same parameters and within the
   * tolerance.
   */
  offset_curve_3d(curve: CurveId, distance: number, reference: Point, tolerance: number): CurveId;
  /** The same curve as a B-spline of at least this degree. */
  elevated_curve(curve: CurveId, degree: number): CurveId;
  /** Turns the curves in place into B-splines of one degree over the same knots. */
  make_curves_compatible(curves: readonly CurveId[]): void;
  /** The curve through points, given as x, y and z one after the other, with a direction at each. */
  interpolate_tangents(
    points: readonly number[],
    directions: readonly number[],
    degree: number,
  ): readonly [CurveId];
  /** A curve near such points, with fewer control points, and how far it lies off them. */
  approximate_tangents(
    points: readonly number[],
    directions: readonly number[],
    tolerance: number,
  ): readonly [curve: CurveId, deviation: number];
  /**
   * The parallel of a flat curve at a distance to its left, as seen from the tip of the normal, with how far it lies off
   * that distance. There is none where it would fold over itself, and then `fold` is the parameter where it does.
   */
  offset_curve(
    curve: CurveId,
    normal: Point,
    distance: number,
    tolerance: number,
  ): readonly [parallel: CurveId | null, deviation: number, fold: number];
  curve_kind(curve: CurveId): CurveKind;
  curve_data(curve: CurveId, nurbs: true): { readonly kind: 'bspline' } & NurbsCurveRecord;
  curve_data(curve: CurveId, nurbs?: boolean): CurveRecord;
  curve_parameter_range(curve: CurveId): readonly [number, number];
  curve_evaluate(curve: CurveId, parameter: number): Point;
  /** The point, then as many derivatives as asked for. */
  curve_eval(curve: CurveId, parameter: number, derivatives: number): readonly Point[];
  /** The vector to the centre of curvature, as long as the curvature. */
  curve_geometry(curve: CurveId, parameter: number): { readonly curvature: Point };
  curve_closest_point(
    curve: CurveId,
    point: Point,
  ): readonly [point: Point, parameter: number, distance: number];
  curve_length(curve: CurveId, from: number, to: number): number;
  curve_parameter_at_length(curve: CurveId, from: number, length: number): readonly [number];
  curve_box(curve: CurveId, from: number, to: number): BoxNumbers;
  curve_properties(
    curve: CurveId,
    from: number,
    to: number,
    property: 'min_radius' | 'inflections',
    value: number,
    tolerance: number,
  ): readonly CurvePlace[];
  self_intersections(
    curve: CurveId,
    from: number,
    to: number,
    tolerance: number,
  ): readonly CurveMeeting[];
  intersect_curves(
    a: CurveId,
    fromA: number,
    toA: number,
    b: CurveId,
    fromB: number,
    toB: number,
    tolerance: number,
  ): readonly CurveMeeting[];
  intersect_curve_faces(
    curve: CurveId,
    from: number,
    to: number,
    faces: readonly KernelFace[],
    tolerance: number,
  ): readonly CurvePlace[];
}

/** `surfaces/calls.ts`. */
export interface SurfaceCalls {
  delete_surface(surface: SurfaceId): void;
  /** With `nurbs`, the exact NURBS form: without poles where there is none. */
  surface_data(
    surface: SurfaceId,
    nurbs: true,
  ): Partial<NurbsSurfaceRecord> & { kind: SurfaceKind };
  surface_data(surface: SurfaceId, nurbs?: boolean): SurfaceRecord;
  surface_closest_point(
    surface: SurfaceId,
    point: Point,
  ): readonly [point: Point, parameters: readonly UV[], distance: number];
  face_curvature(face: KernelFace, u: number, v: number): FaceCurvatureRecord;
  /** One new curve for each piece that lies inside the face. */
  face_iso_curves(face: KernelFace, constantU: boolean, parameter: number): readonly CurveId[];
  /** The curve along the normals onto the faces: of each result the first entry is a new curve. */
  normal_project(
    faces: readonly KernelFace[],
    curve: CurveId,
    tolerance: number,
  ): readonly (readonly [CurveId])[];
  face_point_at_uv(face: KernelFace, u: number, v: number): Point;
  /** The surface's own normal. */
  face_normal_at_uv(face: KernelFace, u: number, v: number): Point;
  face_outward_normal_at_uv(face: KernelFace, u: number, v: number): Point;
  face_classify_uv(face: KernelFace, u: number, v: number): 'inside' | 'outside' | 'boundary';
  /** A point well inside the face. */
  face_interior_point(face: KernelFace): Point;
  face_closest_point(
    face: KernelFace,
    point: Point,
  ): readonly [point: Point, parameters: UV, distance: number];
}

/** `bodies/topology.ts`: what a body consists of, and how its items meet. */
export interface TopologyCalls {
  brep_faces(brep: BrepId): readonly KernelFace[];
  brep_edges(brep: BrepId): readonly KernelEdge[];
  brep_vertices(brep: BrepId): readonly KernelVertex[];
  brep_face_count(brep: BrepId): number;
  brep_edge_count(brep: BrepId): number;
  brep_vertex_count(brep: BrepId): number;
  /** The faces' numbers in the body, −1 for faces of other bodies. */
  face_indices(brep: BrepId, faces: readonly KernelFace[]): readonly number[];
  edge_indices(brep: BrepId, edges: readonly KernelEdge[]): readonly number[];
  vertex_indices(brep: BrepId, vertices: readonly KernelVertex[]): readonly number[];
  /** Indices of the edges where a closed surface meets itself, those without length included. */
  seam_edges(brep: BrepId): readonly number[];
  brep_dump(brep: BrepId, geometry: boolean): BrepDump;
  brep_shells(brep: BrepId): readonly ShellRecord[];
  brep_is_manifold_solid(brep: BrepId): boolean;
  /** Loose boxes hold what they stand for, but may reach beyond it. */
  brep_bounding_box(brep: BrepId, tight: boolean): BoxNumbers;
  face_bounding_box(face: KernelFace, tight: boolean): BoxNumbers;

  /** The surface is borrowed: it lives as long as the body. */
  face_surface(face: KernelFace): SurfaceId;
  face_uv_domain(face: KernelFace): UVDomain;
  /** Whether the surface's own normal points out of the body. */
  face_is_natural(face: KernelFace): boolean;
  /** The outer loop first, each with its edges in order and whether they run forward in it. */
  face_boundary_loops(
    face: KernelFace,
  ): readonly (readonly (readonly [edge: KernelEdge, forward: boolean])[])[];
  face_edges(face: KernelFace): readonly KernelEdge[];
  face_vertices(face: KernelFace): readonly KernelVertex[];

  /** The curve is borrowed. An edge of a body runs along it. */
  edge_curve(edge: KernelEdge): CurveId;
  edge_parameter_range(edge: KernelEdge): readonly [number, number];
  edge_vertices(edge: KernelEdge): readonly [start: KernelVertex, end: KernelVertex];
  /** The faces that meet in the edge, each once. */
  edge_faces(edge: KernelEdge): readonly KernelFace[];
  edge_tolerance(edge: KernelEdge): number;
  vertex_point(vertex: KernelVertex): Point;
  vertex_tolerance(vertex: KernelVertex): number;
  vertex_edges(vertex: KernelVertex): readonly KernelEdge[];
}

/** `bodies/locate.ts`, `bodies/distance.ts` and `bodies/measure.ts`. */
export interface MeasureCalls {
  brep_measure(brep: BrepId, accuracy: number): MassRecord;
  face_measure(
    face: KernelFace,
    accuracy: number,
  ): { readonly area: number; readonly center: Point };
  /** The faces, by their numbers, whose rim crosses the seam of their surface, and along which parameter. */
  seam_problems(
    brep: BrepId,
    faces: readonly number[],
  ): readonly { readonly face: number; readonly crossed: 'u' | 'v' }[];
  nearest_point(brep: BrepId, point: Point): NearestPoint;
  nearest_curve_points(
    brep: BrepId,
    curve: CurveId,
    from: number,
    to: number,
    seed: number,
  ): NearestPair & { readonly gain: number };
  /** Where the bodies are nearest to each other: at distance 0 where they touch or overlap. */
  nearest_bodies(a: BrepId, b: BrepId): NearestPair;
  /** In a cavity, a point is outside. */
  classify_points(brep: BrepId, points: readonly Point[], tolerance: number): readonly PointPlace[];
  edge_closest_point(
    edge: KernelEdge,
    point: Point,
  ): readonly [point: Point, parameter: number, distance: number];
  /** Degrees around the outside at the middle of each edge: above 180 where it is convex, null where none can be told. */
  edge_angles(brep: BrepId, edges: readonly KernelEdge[]): readonly (number | null)[];
  /** The angles of `edge_angles` at several places along each edge; no angles where none can be told. */
  edge_outer_angles(
    brep: BrepId,
    edges: readonly KernelEdge[],
    samples: number,
  ): readonly (readonly number[])[];
  edge_continuity(edge: KernelEdge, samples: number): EdgeContinuityRecord;
}

/** `bodies/calls.ts`: making, moving, joining and marking bodies. */
export interface BodyCalls {
  delete_brep(brep: BrepId): void;
  copy_brep(brep: BrepId): BrepId;
  /**
   * The solid that a body has in common with its rigid copies, by a number that no other solid ever has, and where the
   * body stands: what is worked out for the solid holds for all of them.
   */
  brep_prototype(brep: BrepId): readonly [solid: number, placement: readonly number[]];
  /** A new body: the same one in the frame of its solid. */
  unplaced_brep(brep: BrepId): BrepId;
  /** A copy, and what stands in it for the given items. */
  copy_with_map(
    brep: BrepId,
    faces: readonly KernelFace[],
    edges: readonly KernelEdge[],
    vertices: readonly KernelVertex[],
  ): readonly [BrepId, readonly KernelFace[], readonly KernelEdge[], readonly KernelVertex[]];
  /** A new body with copies of the faces. */
  copy_faces(faces: readonly KernelFace[]): BrepId;
  /** A new body with all their faces. Of none it is empty. */
  combine(breps: readonly BrepId[]): BrepId;
  /** The connected pieces as new bodies. */
  separate_bodies(brep: BrepId): readonly BrepId[];
  /** For each cavity the solid that fills it, then what floats in it, all as new bodies. */
  void_shells(brep: BrepId): readonly (readonly BrepId[])[];
  /** For each cell of material new solids of the shells that bound it, the outer one first. */
  region_shells(brep: BrepId): readonly (readonly BrepId[])[];
  /** Moves the body in place, by an affine matrix given column by column. */
  transform_brep(brep: BrepId, columns: readonly number[]): void;
  /** A new body with planes, cylinders, cones, spheres and tori for free-form faces that are some, or null. */
  recognize_analytics(brep: BrepId, tolerance: number): BrepId | null;
  /** A new body whose faces are NURBS surfaces. */
  brep_to_nurbs(brep: BrepId): BrepId;
  /** Repairs the body in place. */
  heal_brep(brep: BrepId): void;
  stitch_into_shell(brep: BrepId, tolerance?: number): StitchResult;
  stitch_into_solid(brep: BrepId, tolerance?: number): StitchResult;
  /** Sews like the two calls above, and tells in full what it did. A sheet that closes becomes a solid. */
  stitch_faces(brep: BrepId, tolerance: number): SewingRecord;

  /** Gives each face and edge a tag; with `keep`, only those that carry none. */
  tag_topology(brep: BrepId, keep?: boolean): void;
  topology_tags(
    brep: BrepId,
  ): readonly [faces: readonly (readonly Tag[])[], edges: readonly (readonly Tag[])[]];
  set_topology_tags(
    brep: BrepId,
    faces: readonly (readonly Tag[])[],
    edges: readonly (readonly Tag[])[],
  ): void;
  face_attrs(
    brep: BrepId,
  ): readonly [colors: readonly (Rgb | null)[], names: readonly (string | null)[]];
  /** One colour for each face, or one for all. An empty one takes the face's colour off. */
  set_face_colors(
    brep: BrepId,
    faces: readonly KernelFace[],
    colors: readonly (readonly number[])[],
  ): void;
  /** One name for each face, or one for all. An empty one takes the face's name off. */
  set_face_names(brep: BrepId, faces: readonly KernelFace[], names: readonly string[]): void;

  brep_write_to_file(brep: BrepId, file: string, ascii: boolean): void;
  read_brep_from_file(file: string, options?: null, check?: boolean): BrepId;
  part_bytes(items: readonly PartItem[], ascii: boolean): Uint8Array;
  part_items(bytes: Uint8Array): readonly PartItem[];
}

/** `bodies/occt-files.ts`: OpenCascade's text files. */
export interface OcctFileCalls {
  /** New bodies, those without faces included, notes on what was left out, and notes on faults. */
  occt_read(
    contents: Uint8Array | string,
    heal: boolean,
    check: boolean,
  ): {
    readonly bodies: readonly BrepId[];
    readonly skipped: readonly string[];
    readonly warnings: readonly string[];
  };
  occt_text(breps: readonly BrepId[]): string;
}

/** What a stage shows: an exact body, a mesh, or both. */
export interface UsdItem {
  readonly body: BrepId | null;
  readonly name: string;
  readonly color: Rgb;
  /** Its points, three numbers of points for each triangle, and the normals of all corners, if round faces look round. */
  readonly mesh:
    | readonly [
        points: ArrayLike<number>,
        triangles: ArrayLike<number>,
        normals: ArrayLike<number> | null,
      ]
    | null;
  /** Red, green and blue for each triangle, where faces have colours of their own. */
  readonly triangleColors: ArrayLike<number> | null;
}

/** A text of a stage, and the layers that it refers to by their paths: the ids of those given, and why others are not. */
export interface UsdLayerRecord {
  readonly id: string;
  readonly text: string;
  readonly links: Readonly<Record<string, string>>;
  readonly missing: Readonly<Record<string, string>>;
}

/** `usd/calls.ts`: USD texts, in which prims of the type "BrepArray" hold exact bodies. */
export interface UsdCalls {
  /** The paths of the layers that a layer refers to. */
  usd_assets(text: string): readonly string[];
  usd_text(items: readonly UsdItem[]): string;
  /**
   * The bodies of a stage, whose root comes first. A unit of 0 leaves it to the stage. Unless `lenient`, a body that can't
   * be read ends the whole.
   */
  usd_stage(
    layers: readonly UsdLayerRecord[],
    heal: boolean,
    check: boolean,
    placement: boolean,
    millimetresPerUnit: number,
    lenient: boolean,
  ): {
    readonly bodies: readonly (readonly [brep: BrepId, name: string, color: Rgb | null])[];
    readonly skipped: readonly string[];
    readonly warnings: readonly string[];
    readonly unresolved: readonly string[];
  };
}

/** `bodies/from-record.ts`. */
export interface RecordCalls {
  /** A solid where the faces close up, else a sheet. Seams, tips and cavities are found. */
  build_brep(body: BodyRecord): BrepId;
  /** The curve in space that a file tells in the u and v of a surface, where z is 0. */
  curve_on_surface(surface: SurfaceData, curve: CurveData, units: FileUnits): CurveData;
  /**
   * For each face what its loops enclose in u and v: negative where one runs clockwise, null where it doesn't close there.
   * `span` is how far they reach along u or v.
   */
  loop_areas(
    body: BodyRecord,
  ): readonly { readonly areas: readonly (number | null)[]; readonly span: number }[];
}

/** `bodies/check.ts`. */
export interface CheckCalls {
  /** Level 0 looks at how the items hang together, 1 also at their geometry, 2 also at gaps along all edges. */
  check_brep(brep: BrepId, level: 0 | 1 | 2): readonly BodyReport[];
}

/** `bodies/tolerances.ts`. */
export interface ToleranceCalls {
  /** The widest gaps between items that should meet, and whether one is wider than their tolerance. */
  tolerance_gaps(brep: BrepId): {
    readonly violated: boolean;
    readonly edge_face: number;
    readonly vertex_edge: number;
    readonly vertex_face: number;
  };
  /** Raises tolerances in place, so that they cover all gaps. */
  update_tolerances(brep: BrepId): void;
}

/** `operations/primitives.ts`. Their axis is z; `corner` is the lowest one, `base` the centre of the bottom. */
export interface PrimitiveCalls {
  create_box(corner: Point, length: number, width: number, height: number): BrepId;
  create_cylinder(base: Point, radius: number, height: number): BrepId;
  create_partial_cylinder(
    base: Point,
    radius: number,
    height: number,
    start: number,
    arc: number,
  ): BrepId;
  create_cone(base: Point, bottomRadius: number, topRadius: number, height: number): BrepId;
  create_partial_cone(
    base: Point,
    bottomRadius: number,
    topRadius: number,
    height: number,
    start: number,
    arc: number,
  ): BrepId;
  create_sphere(centre: Point, radius: number): BrepId;
  create_partial_sphere(centre: Point, radius: number, start: number, arc: number): BrepId;
  create_torus(centre: Point, majorRadius: number, minorRadius: number): BrepId;
  /** A pyramid on a square base. */
  create_pyramid(base: Point, length: number, height: number): BrepId;
}

/** `operations/booleans.ts`. */
export interface BooleanCalls {
  /** The target's result: a new body in place of the target, which is freed with the tool. On failure both stay. */
  boolean(target: BrepId, tool: BrepId, operation: number): BrepId;
}

/** `operations/slice.ts`. */
export interface SliceCalls {
  /**
   * What lies in front of a sheet, or behind it: a new body in place of the target, which is freed with the sheet. On
   * failure both stay. Where the sheet doesn't cut the target in two, one side is empty.
   */
  slice(target: BrepId, sheet: BrepId, behind: boolean): BrepId;
}

/** `operations/extend-face.ts`. */
export interface ExtensionCalls {
  /**
   * A new sheet of the face grown past the sides that the edges lie on, or past every side that can grow. Continuity 0
   * goes on like the surface's own polynomials, 1 straight, 2 with the bend at the side.
   */
  extend_face(
    face: KernelFace,
    distance: number,
    edges: readonly KernelEdge[],
    continuity: number,
  ): BrepId;
  /** A new sheet of the face grown straight past all sides, for cutting tools. */
  extended_sheet(face: KernelFace, distance: number): BrepId;
  /** A new sheet of the same faces with their front behind. */
  flip_faces(brep: BrepId): BrepId;
  /** A new sheet of one whole surface. */
  create_nurbs_surface(surface: NurbsSurfaceRecord): BrepId;
}

/** `operations/section.ts`. */
export interface SectionCalls {
  /** The new curves where the faces of two bodies meet. */
  intersect_breps(a: BrepId, b: BrepId): readonly [curves: readonly CurveId[]];
  /** The new curves where faces cross a plane. */
  intersect_brep_with_plane(brep: BrepId, origin: Point, normal: Point): readonly CurveId[];
  /** A new body of the flat faces that a solid has in common with a plane. They look along the normal. */
  section_brep(brep: BrepId, origin: Point, normal: Point): BrepId;
}

/** `operations/project.ts`. */
export interface ProjectionCalls {
  /** The new curves where a curve that moves along a direction meets faces of a body, each with its face's place in the list. */
  project_curve(
    faces: readonly KernelFace[],
    curve: CurveId,
    direction: Point,
    tolerance: number,
  ): readonly (readonly [curve: CurveId, face: number])[];
}

/** `operations/trim.ts`. */
export interface TrimCalls {
  /**
   * A new body with its faces divided along curves that lie on them. Kind 0 keeps the side that a point lies on, 2 both.
   * Curves that lie off the faces by more than the tolerance are a `RangeError`.
   */
  trim_with_curves(
    brep: BrepId,
    curves: readonly CurveId[],
    point: Point,
    kind: number,
    tolerance: number,
  ): BrepId;
  /** A new body with its faces divided where the tool's faces cross them. */
  imprint_brep(brep: BrepId, tool: BrepId): BrepId;
}

/** `operations/sheets.ts`. */
export interface SheetCalls {
  /** A new sheet: all faces moved along their normals, and extended or cut back until they meet again. */
  offset_brep(brep: BrepId, distance: number): BrepId;
  /**
   * A new solid between a sheet and the same sheet at a distance. With `sharp` its faces are extended until they meet;
   * without, only sheets whose faces run smoothly into each other come out right.
   */
  thicken_sheet(brep: BrepId, distance: number, sharp: boolean): BrepId;
  /** A new sheet of the straight lines between matching points of two curves. */
  create_ruled_surface(a: CurveId, b: CurveId): BrepId;
  /** A new sheet that a curve sweeps along a vector. */
  extrude_curve(curve: CurveId, vector: Point): BrepId;
}

/** `operations/fit-surface.ts`: new sheets of one bicubic face. */
export interface FitCalls {
  /** A sheet through the points of a grid, given row by row: at least four rows and columns. */
  create_surface_from_ordered_points(
    points: readonly Point[],
    rows: number,
    columns: number,
  ): BrepId;
  /** A sheet near such points, with fewer control points. */
  create_surface_from_points(points: readonly Point[], rows: number, columns: number): BrepId;
  /**
   * A sheet near scattered points, given as x, y and z one after the other, with that many control points along u and
   * v: 0 for as many as the points can settle. With more smoothing, up to 1, the sheet bends less between them.
   */
  fit_surface(
    coordinates: readonly number[],
    controlsU: number,
    controlsV: number,
    smoothing: number,
  ): readonly [BrepId];
}

/**
 * `operations/face-bumps.ts`: new bodies with one face moved within a region, while its edges and all others stay. How it
 * joins what stays: 0 with a crease, 1 in one direction, 2 also with one curvature.
 */
export interface FaceBumpCalls {
  /**
   * Moves the point, and less of the face the farther it lies off, up to the radius. With a normal, the face has that one
   * at the point afterwards. Where edges lie within the radius, it fails, or takes a smaller one with `shrinks`.
   */
  push_face(
    brep: BrepId,
    face: KernelFace,
    at: Point,
    move: Point,
    normal: readonly number[],
    radius: number,
    continuity: number,
    shrinks: boolean,
  ): BrepId;
  /** Regions are given by their corners, x, y and z one after the other. */
  warp_face(
    brep: BrepId,
    face: KernelFace,
    region: readonly number[],
    move: Point,
    continuity: number,
  ): BrepId;
  /** Presses the region onto a plane. */
  flatten_face(
    brep: BrepId,
    face: KernelFace,
    region: readonly number[],
    origin: Point,
    normal: Point,
    continuity: number,
  ): BrepId;
}

/** `operations/sheet-edits.ts`: edits of sheets whose faces cover their surfaces from side to side. */
export interface SheetEditCalls {
  /**
   * A new body with a border edge, one whole side of its face, along a curve. What lies farther from it than a part of
   * the way across the face stays. The curve stays the caller's.
   */
  match_edge(brep: BrepId, edge: KernelEdge, curve: CurveId, extent: number): BrepId;
  /** A new sheet of one face for two that have one whole side in common. */
  merge_faces(a: KernelFace, b: KernelFace): BrepId;
}

/** `operations/swing.ts`. */
export interface SwingCalls {
  /**
   * A new sheet of the faces that curves in the xz plane sweep around the z axis, along an outline in the xy plane. A
   * point of theirs follows the outline when its x is the reach, and a smaller or larger one like it otherwise.
   */
  swing_curves(profile: readonly CurveId[], outline: readonly CurveId[], reach: number): BrepId;
}

/** `operations/sheet-fillet.ts`. */
export interface SheetFilletCalls {
  /**
   * A new sheet of the round between two faces, as a ball leaves it that rolls along both. Each side is 1 for the one
   * that the face looks to, and −1 for the other.
   */
  surface_fillet(
    a: KernelFace,
    b: KernelFace,
    radius: number,
    sideA: number,
    sideB: number,
  ): BrepId;
}

/** `operations/hidden-lines.ts`. Views come as new curves in their plane, seen from the tip of its normal. */
export interface DrawingCalls {
  /** Sharp edges and contours, and with the last argument the edges between faces that continue each other. */
  hidden_lines(
    brep: BrepId,
    origin: Point,
    normal: Point,
    unused: false,
    tangentEdges: boolean,
  ): readonly [seen: readonly CurveId[], behind: readonly CurveId[]];
  /** The lines of `hidden_lines`, whatever stands before them. */
  project_brep_onto_plane(brep: BrepId, origin: Point, normal: Point): readonly CurveId[];
  /**
   * A new body without faces: the edges where faces turn away from somebody who looks along the direction. Edges that
   * end in one place share a vertex.
   */
  contour_brep(brep: BrepId, direction: Point): BrepId;
}

/** How edges are rounded or bevelled. Lists hold one entry for all edges, or one for each. */
export interface RoundRequest {
  /** A number of `RoundSection`. */
  readonly section: number;
  readonly radii: readonly number[];
  /** For bevels of two sizes, the ones on the other face: `radii` are then measured on `faces`. */
  readonly radii2?: readonly number[];
  readonly faces?: readonly number[];
  /** Radii that change along runs of edges, instead of `radii`. */
  readonly law?: RadiusLaw;
  readonly continuity?: number;
  readonly thumbweight?: number;
  readonly mitre?: boolean;
  readonly setback?: number;
}

export interface RadiusLaw {
  /** The edges of each run in order, by their places in the list of edges. */
  readonly chains: readonly (readonly number[])[];
  /** Fractions of a run's length, from 0 to 1. */
  readonly at: readonly number[];
  readonly radii: readonly number[];
}

/** What became of a round: without a status it succeeded, else as much as is known of the place that failed. */
export interface RoundRecord {
  readonly status: string | null;
  readonly comment?: string;
  /** The place of an edge in the list of edges. */
  readonly edge?: number;
  /** The corner that failed. */
  readonly vertex?: Point;
}

/** `operations/rounds.ts`. */
export interface RoundCalls {
  /** Rounds the edges in place. Where that fails, the body stays as it was. */
  round_edges(brep: BrepId, edges: readonly KernelEdge[], request: RoundRequest): RoundRecord;
  /** For each edge a new sheet: the round that it would get. */
  fillet_preview(brep: BrepId, edges: readonly KernelEdge[], radius: number): readonly BrepId[];
}

/** What became of a face edit: a new body, or why there is none. */
export interface FaceEditRecord {
  /**
   * "void": the body has a cavity. "tangent", "conflict": faces that meet smoothly would come apart. "alone": the face
   * meets no other one. "collapse", "offset", "flat", "unsupported": the face can't be changed so. "kernel": the faces
   * don't reach each other any more. "open": faces vanish or cross.
   */
  readonly error: string | null;
  /** The place of the face concerned among the given faces, with the added ones after them, or −1. */
  readonly face: number;
  /** The face that it meets. */
  readonly other: KernelFace | null;
  /** Rounds between the given faces, which were edited with them. */
  readonly added: readonly KernelFace[];
  readonly brep: BrepId | null;
  /** How far each edge lies off its faces, now and before. */
  readonly gaps: readonly number[];
  readonly gaps_before: readonly number[];
  readonly tolerance: number;
}

/**
 * `operations/face-edits.ts`. Faces that meet within `tangency` degrees stay smooth. All other faces stay where they are,
 * extended or cut back.
 */
export interface FaceEditCalls {
  /** Moves faces by rigid matrices, column by column, or out along their normals by distances: one for all, or for each. */
  edit_faces(
    brep: BrepId,
    faces: readonly KernelFace[],
    matrices: readonly (readonly number[])[] | null,
    distances: readonly number[] | null,
    grow: boolean,
    tangency: number,
  ): FaceEditRecord;
  /** Turns faces where they cross a plane, by radians: those above it lean inward then, towards the tip of its normal. */
  draft_faces(
    brep: BrepId,
    faces: readonly KernelFace[],
    origin: Point,
    normal: Point,
    angle: number,
    tangency: number,
  ): FaceEditRecord;
}

/** A face that rounds an edge or a corner. */
export interface BlendRecord {
  /** The edges where the face runs smoothly into its neighbours, across its bend. */
  readonly rails: readonly KernelEdge[];
  /** The edges where the face meets its neighbours at an angle. */
  readonly sharp: readonly KernelEdge[];
  readonly edges: number;
  readonly radius: number;
  /** Whether the round took material away. */
  readonly convex: boolean;
}

/** `operations/defeature.ts`. */
export interface DefeatureCalls {
  /** What a face rounds, or null for one that is no round. Faces meet smoothly within `tangency` degrees. */
  blend_info(face: KernelFace, tangency: number): BlendRecord | null;
  /**
   * A new body without groups of faces, or null where the gap doesn't close. The faces around them grow over it, or
   * planes close it. `added` tells whether the faces were taken for a feature at all.
   */
  defeature(
    brep: BrepId,
    groups: readonly (readonly KernelFace[])[],
    rebuild: 'extend' | 'planar_cap',
  ): { readonly brep: BrepId | null; readonly added: boolean };
}

/** `operations/exact-circles.ts`. */
export interface CircleCalls {
  /**
   * A new body whose edges between cylinders and cones are circles where they only ran along one, or null where there is
   * nothing to change.
   */
  exact_circles(brep: BrepId): BrepId | null;
}

/** `operations/offsets.ts`. */
export interface OffsetCalls {
  /**
   * A new body of the walls that lie on the inside of a solid's faces, or outside of them. Where the openings are there
   * is none. Walls outside are rounded around the solid's edges unless they are `sharp`.
   */
  shell_brep(
    brep: BrepId,
    openings: readonly KernelFace[],
    thickness: number,
    outward: boolean,
    sharp: boolean,
  ): BrepId;
}

/** `operations/sweeps.ts`: flat faces, and the solids that outlines sweep. */
export interface SweepCalls {
  /** The four sides of a rectangle, `corner` being its lowest one. */
  create_rectangle(corner: Point, width: number, height: number): readonly CurveId[];
  /**
   * A new body of the flat faces that closed outlines bound: curves in order, one outline after the other, outer ones
   * and holes mixed. It uses the curves up; on failure they stay. The faces look to the side of `normal`, and without
   * one to the side from which the first outline runs counterclockwise.
   */
  create_planar_faces(curves: readonly CurveId[], normal?: Point): BrepId;
  /**
   * A new body of the flat faces within a closed outline that was moved to its own left or right, for outlines with
   * splines and ellipses. The corners that it pulls apart are rounded or stay sharp.
   */
  create_offset_profile(
    curves: readonly CurveId[],
    distance: number,
    options: { readonly offset_type: number; readonly round_corners: boolean },
  ): BrepId;
  /** A new body of the solids that flat faces sweep along a vector. */
  extrude_faces(brep: BrepId, vector: Point): BrepId;
  /**
   * A new body of the solids that flat faces sweep along their normal, with walls that lean inward by `taper` degrees,
   * or outward where it is negative. The walls are planes and cones, and meet in sharp corners. It fails where one of
   * them would vanish on the way.
   */
  draft_sweep(brep: BrepId, amount: number, taper: number): BrepId;
  /** A new body that a chain of curves sweeps along a unit vector: with `cap_ends` the solid of a closed one, else a sheet. */
  linear_sweep(
    curves: readonly CurveId[],
    direction: Point,
    length: number,
    options: { readonly cap_ends: boolean },
  ): BrepId;
  /** A new body that a chain of curves sweeps around an axis: with `cap_ends` the solid of a closed one, else a sheet. */
  rotational_sweep(
    curves: readonly CurveId[],
    origin: Point,
    direction: Point,
    angle: number,
    options: { readonly cap_ends: boolean },
  ): BrepId;
}

/**
 * `operations/skin.ts`: faces through rows of sections. Each section is a row of curves, and each face runs through the
 * curves that stand at the same place in their sections, so all sections have as many curves. Faces that belong to
 * neighbouring curves share their edges. With `cap` both ends get flat faces, and the result is a solid.
 */
export interface SkinCalls {
  /** A new body. `counts` tells how many curves each section has; the curves stay the caller's. */
  create_skin_primitive(
    counts: readonly number[],
    curves: readonly CurveId[],
    degree: number,
    cap: boolean,
  ): BrepId;
  /**
   * A new body as by `create_skin_primitive`, with conditions at its ends: a direction, or a face that the skin
   * continues smoothly (then the direction is empty). Also tells by how many radians it misses them. With `closed` it
   * runs on from the last section to the first.
   */
  skin(
    curves: readonly CurveId[],
    counts: readonly number[],
    degree: number,
    start: readonly number[],
    end: readonly number[],
    closed: boolean,
    cap: boolean,
    startFace: KernelFace | null,
    endFace: KernelFace | null,
  ): readonly [brep: BrepId, startMiss: number, endMiss: number];
  /**
   * A new sheet through two families of curves, which aren't rational and have parameters from 0 to 1. `sectionsAt` tells
   * where the sections lie along every rail, `railsAt` where the rails lie along every section.
   */
  gordon(
    sections: readonly CurveId[],
    sectionsAt: readonly number[],
    rails: readonly CurveId[],
    railsAt: readonly number[],
  ): BrepId;
}

/** `operations/path-sweeps.ts`: what curves sweep along a path. The curves stay the caller's. */
export interface PathSweepCalls {
  /**
   * A new body that curves sweep along a path, turning with it, or with `translational` only moving. Anchored at the
   * origin they keep their place to the path; else the centre of their box goes on it. The scale at each parameter of
   * the path is the distance there between the two scale curves.
   */
  curve_sweep(
    curves: readonly CurveId[],
    path: CurveId,
    cap: boolean,
    unused: true,
    alsoUnused: false,
    translational: boolean,
    scaleReference: CurveId | null,
    scaleRule: CurveId | null,
    anchor: number | null,
  ): BrepId;
  /**
   * A new body that a profile in the xy plane sweeps, whose origin goes on the path and whose x axis is told at places
   * along it: three numbers for each parameter. It stands across the path.
   */
  oriented_sweep(
    curves: readonly CurveId[],
    path: CurveId,
    parameters: readonly number[],
    xAxes: readonly number[],
    cap: boolean,
    scales: readonly number[] | null,
  ): BrepId;
  /** A new solid that closed curves sweep along a flat path of lines and arcs, with mitred corners. */
  planar_path_sweep(curves: readonly CurveId[], path: readonly CurveId[], anchor: number): BrepId;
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

/** One piece that holds everywhere, or several that lie one after the other along an axis. Neighbours must agree. */
export interface SpaceMapSpec {
  /** An origin and a unit direction: six numbers. */
  readonly axis?: readonly number[] | null;
  readonly pieces: readonly SpacePiece[];
}

export interface DeformationSpec extends SpaceMapSpec {
  /** How close fitted faces and curves follow the map. */
  readonly tolerance: number;
  /** The highest degree that faces and curves may get to be exact, 12 by default. Others are fitted. */
  readonly max_degree?: number;
}

export interface DeformationReport {
  /** Whether some faces were fitted to the map, so that they lie off it by up to `max_error`. */
  readonly faces_approximated: boolean;
  readonly edges_approximated: boolean;
  readonly max_error: number;
}

/** The group `deform`: `operations/space-maps.ts`. */
export interface DeformCalls {
  /**
   * Faces must end where a piece does. Where the pieces don't lie along an axis, `faces` tells for each face of the body
   * which one it follows.
   */
  deform_brep(
    brep: BrepId,
    spec: DeformationSpec & { readonly faces?: readonly number[] },
  ): readonly [brep: BrepId, report: DeformationReport];
  /** New curves that follow each other, one for each piece that the curve runs through. */
  deform_curve(
    curve: CurveId,
    spec: DeformationSpec,
  ): readonly [curves: readonly CurveId[], report: DeformationReport];
  map_points(spec: SpaceMapSpec, points: readonly Point[]): readonly Point[];
}

/** `operations/dissolve-edges.ts`. */
export interface SeamCalls {
  /** A new body without the edges, as far as the faces beside them continue each other: each two become one. */
  dissolve_edges(brep: BrepId, edges: readonly KernelEdge[]): BrepId;
}

/** `meshes/calls.ts`. */
export interface MeshCalls {
  delete_polybrep(poly: PolyId): void;
  tessellate(brep: BrepId, options: TessellationOptions): PolyId;
  /**
   * What is to be seen of the body's solid, in the solid's own frame; null where only `tessellate` shows it well. It is
   * quicker, but in single precision. Nobody may change it, as it serves the solid's copies too.
   */
  solid_view(brep: BrepId, chordHeight: number, angle: number): SolidView | null;
  tessellation_algorithm(brep: BrepId, options: TessellationOptions): string;
  /** How far the grid that `max_edge_length` forces lies off the face. */
  grid_deviation(face: KernelFace, options: TessellationOptions): number;
  /** The points of all edges' polylines, x, y and z each, and how many each edge has. */
  tessellate_boundaries(
    brep: BrepId,
    options: { readonly angle_tolerance_deg: number },
  ): readonly [points: Float64Array, counts: readonly number[]];
  poly_arrays(poly: PolyId, normals: boolean, brep?: BrepId | null): PolyArrays;
  /** For each polygon its face in the body. */
  poly_face_indices(poly: PolyId, brep: BrepId): Int32Array;
  /** How the exact faces bend at each corner of each polygon, or null for a mesh that was made of no body. */
  poly_curvatures(poly: PolyId): MeshCurvatures | null;
  /**
   * The volume that a mesh of triangles has in common with the others, or with `isOutside` what it has outside of them;
   * null where one isn't closed.
   */
  poly_overlap(poly: PolyId, others: readonly PolyId[], isOutside: boolean): number | null;
  poly_from_triangles(points: Float64Array, triangles: Uint32Array): PolyId;
}

export interface SolidView {
  /** Faces share no vertices. Groups count corners of triangles. */
  readonly faces: {
    readonly vertices: Float32Array;
    readonly normals: Float32Array;
    readonly triangles: Uint32Array;
    readonly faceGroups: readonly { start: number; count: number; faceId: number }[];
  };
  /** All edges but seams, along the sides of triangles: two points for each line. Groups count numbers in `lines`. */
  readonly edges: {
    readonly lines: Float32Array;
    readonly edgeGroups: readonly { start: number; count: number; edgeId: number }[];
  };
}

/** `meshes/work-calls.ts`. Points are given as x, y and z one after the other, triangles as three of their numbers. */
export interface MeshWorkCalls {
  poly_copy(poly: PolyId): PolyId;
  /** A new mesh of a member of `PolyBooleanOp`. Both have to be closed, and stay. */
  poly_boolean(a: PolyId, b: PolyId, operation: number): PolyId;
  /** How many edges belong to one triangle alone or to more than two. Points in one place count as one. */
  mesh_open_edges(vertices: Float64Array, triangles: Uint32Array): number;
  /** A normal for each corner of each triangle, smooth save over edges sharper than `angle` degrees. */
  crease_normals(vertices: Float64Array, triangles: Uint32Array, angle: number): Float32Array;
  /** The mesh without a share of its points, with its borders, and with corners of edges sharper than `angle` degrees. */
  decimate_triangles(
    vertices: Float64Array,
    triangles: Uint32Array,
    fraction: number,
    angle: number,
  ): { readonly vertices: Float64Array; readonly triangles: Uint32Array };
  /** How far each point lies off the mesh. */
  mesh_nearest_points(
    vertices: Float64Array,
    triangles: Uint32Array,
    points: Float64Array,
  ): { readonly distances: Float64Array };
  /** The mesh with its holes closed, and with `isComplete` without what else is wrong with it. */
  repair_triangles(
    vertices: Float64Array,
    triangles: Uint32Array,
    isComplete: boolean,
  ): {
    /** New points are counted after the old ones. */
    readonly triangles: Uint32Array;
    /** For each triangle the old one that it was, or a number below 0. */
    readonly sources: Int32Array;
    readonly new_vertices: Float64Array;
  };
  /** The solid within a closed mesh. There is none where it would have more than `maxFaces` faces, 0 for no limit. */
  brep_from_triangles(
    vertices: Float64Array,
    triangles: Uint32Array,
    areMerged: boolean,
    maxFaces: number,
  ): { readonly brep: BrepId | null; readonly faces: number };
}

/** `meshes/rays.ts`. Rays begin at a point and follow a unit vector; several are given as x, y and z one after the other. */
export interface RayCalls {
  /** All places where a ray meets the faces, the nearest first. On an edge it meets both faces. */
  face_ray_hits(
    faces: readonly KernelFace[],
    origin: Point,
    direction: Point,
    reach: number,
    tolerance: number,
  ): readonly FaceHit[];
  /** The first hits of all rays, exact with the help of the body's mesh, which knows the face of each triangle. */
  body_first_hits(
    brep: BrepId,
    vertices: Float64Array,
    triangles: Uint32Array,
    owners: Int32Array,
    origins: Float64Array,
    directions: Float64Array,
    tolerance: number,
    meshTolerance: number,
  ): BodyHits;
  mesh_first_hits(
    vertices: Float64Array,
    triangles: Uint32Array,
    starts: Float64Array,
    directions: Float64Array,
  ): MeshHits;
}

export interface KernelCalls
  extends
    RuntimeCalls,
    CurveCalls,
    SurfaceCalls,
    TopologyCalls,
    MeasureCalls,
    BodyCalls,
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

/** Files that live in memory, to hand bodies over as bytes. */
export interface MemoryFiles {
  writeFile(name: string, bytes: Uint8Array | string): void;
  readFile(name: string): Uint8Array;
  /** Does nothing where there is no such file. */
  unlink(name: string): void;
}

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
export type RawCalls = Omit<KernelCalls, keyof typeof signatures> & {
  tessellate(
    brep: BrepId,
    chordHeight: number,
    curveAngle: number,
    surfaceAngle: number,
    maxEdge: number,
  ): PolyId;
  tessellation_algorithm(
    brep: BrepId,
    chordHeight: number,
    surfaceAngle: number,
    maxEdge: number,
  ): string;
  grid_deviation(
    face: KernelFace,
    chordHeight: number,
    surfaceAngle: number,
    maxEdge: number,
  ): number;
  tessellate_boundaries(
    brep: BrepId,
    angle: number,
  ): readonly [points: Float64Array, counts: readonly number[]];
  create_offset_profile(
    curves: readonly CurveId[],
    distance: number,
    offsetType: number,
    roundCorners: boolean,
  ): BrepId;
  rotational_sweep(
    curves: readonly CurveId[],
    origin: Point,
    direction: Point,
    angle: number,
    capEnds: boolean,
  ): BrepId;
  linear_sweep(
    curves: readonly CurveId[],
    direction: Point,
    length: number,
    capEnds: boolean,
  ): BrepId;
  create_helix(
    origin: Point,
    height: number,
    startRadius: number,
    endRadius: number,
    turns: number,
    rightHanded: boolean,
  ): CurveId;
};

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
