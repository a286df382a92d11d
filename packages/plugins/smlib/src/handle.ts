import type { JsonValue } from '@zorlen/core';
import type { GlbScene } from '@zorlen/gltf';
import type { ShapeAppearance } from '@zorlen/gltf/shape-scene';
import type { Edge, Face, Mesh, Part, Shell, Wire } from '@zorlen/kestrelio';

/** What an evaluation leaves for renders and exports. It owns the kernel objects of its shapes. */
export interface SmlibHandle extends ModelResources {
  /** The shapes in the order in which the model returned them. */
  readonly shapes: readonly ShapeConfig<MeshableShape>[];
  readonly drawings: readonly DrawingEntry[];
  /** How the shapes move, as the model wrote it. */
  readonly mechanism?: JsonValue;
}

/** What the materials of a model refer to, by index. */
export type ModelResources = Pick<GlbScene, 'images' | 'textures' | 'samplers'>;

/** A sketch is a shell too. */
export type Body = Part | Shell;
export type MeshableShape = Body | Face | Mesh;
export type DrawnShape = Edge | Wire;

/** One shape of a model, and how it looks. */
export interface ShapeConfig<Shape = MeshableShape | DrawnShape> extends ShapeAppearance {
  readonly shape: Shape;
  /** A name that is unique among what a model returns. */
  readonly name: string;
  /** The name of the list in which the model returned it, if that had one. */
  readonly group?: string;
  /** How the lines of a drawing are dashed. */
  readonly strokeType?: string;
}

/** An edge or a wire, as lines. */
export interface DrawingEntry {
  /** The shape's own name. */
  readonly name: string;
  /** Points in millimetres. A drawing shows x and y. */
  readonly polylines: readonly (readonly (readonly number[])[])[];
  readonly color?: string;
  readonly opacity?: number;
  readonly strokeType?: string;
}
