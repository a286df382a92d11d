import type { Vector } from '@zorlen/kinematics/vectors';
import type { OfflineFrame, PlanarVector } from './frames.ts';
import type { Edge, Face, Shape } from './native-types.ts';

/**
 * What a program has built, under the id that the language library knows it by. Shapes stand in the scene, in
 * millimetres and with z upwards.
 */
export type OfflineEntity = PlaneEntity | CurveEntity | PathEntity | RegionEntity | SolidEntity;

export type EntityKind = OfflineEntity['kind'];

interface EntityFacts {
  readonly id: string;
  /** Hidden entities can be used, but are neither shown nor exported. */
  hidden: boolean;
  /**
   * The point and the axes about which the entity is turned, scaled and moved, and which go along with it. They begin as
   * those of the scene, wherever the entity was sketched.
   */
  readonly place?: OfflineFrame;
}

export interface PlaneEntity extends EntityFacts {
  readonly kind: 'plane';
  frame: OfflineFrame;
}

export interface CurveEntity extends EntityFacts {
  readonly kind: 'curve';
  shape: Shape;
  /** The axis of a helix: what is swept along it keeps its angle to this direction. */
  axis?: Vector;
}

/** A sketch: segments that are drawn with a pen in the x and y of a frame. */
export interface PathEntity extends EntityFacts {
  readonly kind: 'path';
  frame: OfflineFrame;
  readonly segments: OfflineSegment[];
  pen: PlanarVector;
  subpathStart: PlanarVector;
  /** Paths that are cut out of what this one encloses. */
  readonly holes: PathEntity[];
  readonly onFace?: FaceReference;
}

export interface OfflineSegment {
  readonly id: string;
  readonly edge: Edge;
  readonly start: PlanarVector;
  readonly end: PlanarVector;
  readonly endTangent: PlanarVector;
}

/** The face of a solid that something was sketched on. */
export interface FaceReference {
  readonly solidId: string;
  readonly faceId: string;
}

export interface RegionEntity extends EntityFacts {
  readonly kind: 'region';
  frame: OfflineFrame;
  face: Face;
  /** The edges of the face that came from segments, in the order of its wires. */
  curves: IdTable<Edge>;
  /** The curve from the earliest segment of the path. */
  readonly firstCurveId?: string | undefined;
  readonly onFace?: FaceReference;
}

/** A body, which may also be open or fall apart. */
export interface SolidEntity extends EntityFacts {
  readonly kind: 'solid';
  shape: Shape;
  faces: IdTable<Face>;
  edges: IdTable<Edge>;
  /** The sweeps that made the solid, the oldest first. */
  readonly sweeps: OfflineSweep[];
  /** The frame of the profile that the solid was swept from. */
  frame?: OfflineFrame;
  /** Without a look of its own, the solid looks as parts do by default. */
  look?: SurfaceLook;
  /** What was joined to the solid or cut out of it, the oldest first. */
  readonly features: MergedFeature[];
}

/** Subshapes by the ids that later commands name them by. One subshape may have several. */
export type IdTable<Subshape extends Shape> = Map<string, Subshape>;

/** How a surface looks, in numbers from 0 to 1. */
export interface SurfaceLook {
  /** Red, green and blue in sRGB. */
  readonly color: { readonly r: number; readonly g: number; readonly b: number };
  readonly opacity: number;
  readonly metalness: number;
  readonly roughness: number;
}

/** What a sweep has made of the curves of its profile. */
export interface OfflineSweep {
  readonly curveIds: readonly string[];
  /** Has no entry for a curve that generated no face. */
  readonly sideFaceByCurve: ReadonlyMap<string, string>;
  readonly startCapId?: string | undefined;
  readonly endCapId?: string | undefined;
  /** Where an extrusion added material. */
  readonly direction?: Vector;
}

export interface SweepResult extends SolidTables {
  readonly sweep: OfflineSweep;
}

export interface SolidTables {
  readonly shape: Shape;
  readonly faces: IdTable<Face>;
  readonly edges: IdTable<Edge>;
}

/** What was swept from a face of a solid and joined to it or cut out of it. */
export interface MergedFeature {
  /** The id of what was swept. */
  readonly sourceId: string;
  readonly shape: Shape;
  readonly cut: boolean;
}

/** What a sweep consumes: planar faces, or curves alone where a surface is wanted. */
export interface OfflineProfile {
  readonly frame: OfflineFrame;
  readonly faces: readonly Face[];
  readonly curves: readonly ProfileCurve[];
  readonly firstCurveId?: string | undefined;
  readonly onFace?: FaceReference | undefined;
  /** The entity that the profile came from. The new solid takes its place. */
  readonly sourceId: string;
}

export interface ProfileCurve {
  readonly id: string;
  readonly edge: Edge;
}

/** The frame of what lies in a plane. */
export function sketchFrameOf(entity: OfflineEntity): OfflineFrame | undefined {
  return entity.kind === 'solid' || entity.kind === 'curve' ? undefined : entity.frame;
}
