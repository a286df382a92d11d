import type { Curve } from '../curves/data.ts';
import type { Surface } from '../surfaces/data.ts';
import type { Vector } from '../vectors.ts';

/** A body as plain data. Its items are numbered as in the kernel's calls. */
export interface BodyData {
  readonly vertices: readonly VertexData[];
  /** Edges without length, such as the tip of a cone, come last: only loops know them, and no caller. */
  readonly edges: readonly EdgeData[];
  readonly faces: readonly FaceData[];
  /** Faces that were joined along their edges. */
  readonly shells: readonly ShellData[];
}

export interface VertexData {
  readonly point: Vector;
  readonly tolerance: number;
}

export interface EdgeData {
  /** The stretch that the edge consists of, or null for an edge without length. */
  readonly curve: Curve | null;
  /** Vertices at the ends of the curve: the same one when it closes. −1 for a curve without an end. */
  readonly start: number;
  readonly end: number;
  readonly tolerance: number;
  /** The edge's number from 0 in OpenCascade's map of the shape, which counts edges without length among the others. */
  readonly nativeIndex: number;
}

export interface FaceData {
  /** The surface without bounds of its own: the loops tell what is used of it. */
  readonly surface: Surface;
  /** Whether the surface's own normal points out of the body. */
  readonly natural: boolean;
  readonly tolerance: number;
  /** The outer loop comes first. */
  readonly loops: readonly LoopData[];
}

/** Edges in order, the face on their left as seen against the surface's own normal, so also in u and v. */
export type LoopData = readonly CoEdge[];

/** An edge as one face uses it. A seam is used twice by one face, with two curves. */
export interface CoEdge {
  readonly edge: number;
  /** Whether the loop runs along the edge's curve. */
  readonly forward: boolean;
  /** The edge in the surface's u and v (z is 0), over the parameters of the edge's own curve. */
  readonly uv: Curve;
}

export interface ShellData {
  /** `natural` tells whether the surface's own normal points out of the solid, or to the front of the sheet. */
  readonly faces: readonly { readonly face: number; readonly natural: boolean }[];
  /** Which solid the shell bounds, counted from 0, or −1 for a sheet. */
  readonly solid: number;
}
