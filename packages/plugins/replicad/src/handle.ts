import type { JsonValue } from '@zorlen/core';
import type { Bounds, EdgeGroup } from '@zorlen/gltf';
import type { FaceMesh, ShapeAppearance } from '@zorlen/gltf/shape-scene';
import type { ResolvedInterface } from '@zorlen/opencascade';
import type { NativeHandleSnapshot } from '@zorlen/runtime';
import type { AnyShape, Drawing } from 'replicad';

/** What an evaluation leaves for renders and exports. It owns the native side of its shapes. */
export interface ReplicadHandle {
  /** The shapes in the order in which the model delivered them. */
  readonly shapes: readonly ReplicadShapeConfig[];
  /** How the shapes move, as the model wrote it. */
  readonly mechanism?: JsonValue;
}

/** One shape of a model, and how it looks. */
export interface ReplicadShapeConfig extends ShapeAppearance {
  readonly shape: AnyShape | Drawing;
  /** Unique among the shapes of a handle. */
  readonly name: string;
  /** Tells apart what equal calls of the model gave. Absent where each call gives a solid of its own. */
  readonly origin?: number | undefined;
  /** How a drawing's lines are dashed. */
  readonly strokeType?: string;
  /** Grams per cubic centimetre. */
  readonly density?: number;
  /** What the model declares of the shape's faces and frames, by name. */
  readonly interfaces?: Readonly<Record<string, unknown>>;
  readonly resolvedInterfaces?: readonly ResolvedInterface[];
}

/** A handle written out, with whatever else the handle holds. */
export type ReplicadHandleSnapshot = {
  readonly format: string;
  readonly shapes: readonly ShapeSnapshot[];
  readonly [field: string]: NativeHandleSnapshot;
};

/** The metadata is all of the configuration that isn't its shape. */
export type ShapeSnapshot = {
  readonly metadata: { readonly [field: string]: NativeHandleSnapshot };
} & (
  | {
      /** The solid in its own frame: copies of one solid have equal bytes, which are stored once. */
      readonly brep: Uint8Array;
      /** Where the shape is placed, as in `ShapeIdentity`. */
      readonly placement: readonly number[];
    }
  | { readonly drawing: string }
);

/** Which solid a shape is, and where it is placed. */
export interface ShapeIdentity {
  /** A text that is equal for shapes that are one solid, wherever they are placed. */
  readonly prototypeHash: string;
  /** The key under which meshes of the solid are kept. Empty when none can be. */
  readonly partnerKey: string;
  /** An OpenCascade value. */
  readonly orientation: string;
  /** The top-level location: four rows of a 4×4 matrix, in millimetres. */
  readonly locationMatrix: readonly number[];
  /** The determinant of the location's linear part: negative for a mirrored shape. */
  readonly determinant: number;
  /** Whether the solid may be meshed in its own frame and placed afterwards. */
  readonly canPrototypeMesh: boolean;
}

/** A face's id is a hash code. */
export interface ShapeMesh {
  readonly faces: FaceMesh;
  /** Present only where the triangles end short of the true box. */
  readonly bounds?: Bounds | undefined;
  /** Present only where edges were asked for. */
  readonly edges?: EdgeMesh;
}

export interface EdgeMesh {
  /** Flat points, two for each segment. */
  readonly lines: Float32Array;
  /** Ranges of points in `lines`. An edge's id is a hash code. */
  readonly edgeGroups: readonly EdgeGroup[];
}
