import type { SceneBounds } from '../camera/scene-bounds.ts';

/** A model as the renderer takes it: flat lists in the frame of its cameras. */
export interface Scene {
  readonly bounds: SceneBounds;
  readonly surfaces: Surfaces;
  readonly lines: readonly LineGroup[];
  readonly materials: readonly SurfaceMaterial[];
}

export interface Surfaces {
  /** x, y, z for each vertex. */
  readonly positions: Float32Array;
  /** The normal of each vertex; zeros where the triangles are flat. */
  readonly normals: Float32Array;
  /** Three vertices each, counter-clockwise seen from outside. */
  readonly triangles: Uint32Array;
  /** The number of each triangle's material. */
  readonly materials: Uint16Array;
  /** The bodies in the order of their triangles, and without gaps. */
  readonly bodies: readonly Body[];
}

export interface Body {
  readonly name: string;
  /** The triangle behind its last one. */
  readonly end: number;
}

/** A colour in linear light, each part from 0 to 1. */
export type LinearRgb = readonly [red: number, green: number, blue: number];

export interface SurfaceMaterial {
  readonly color: LinearRgb;
  readonly alpha: number;
  readonly metalness: number;
  readonly roughness: number;
  readonly isDoubleSided: boolean;
}

export interface LineGroup {
  /** Two points for each segment. */
  readonly positions: Float32Array;
  /** Lines without a colour get the picture's own. */
  readonly color?: LinearRgb | undefined;
  /** How long they are for the area that they lie on. Lines without one hide nothing. */
  readonly density?: number;
}
