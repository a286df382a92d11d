import type { EdgeGroup, FaceGroup } from '../cad-topology.ts';
import type { GlbScenePrimitive } from '../glb-scene.ts';
import type { Bounds } from '../primitive-checks.ts';

/** One exact shape as it is drawn: the triangles of its faces and the lines of its edges. */
export interface ShapeGeometry extends ShapeAppearance {
  readonly name: string;
  /** What the shape is a part of, together with others. */
  readonly group?: string;
  readonly faces: FaceMesh;
  /** The true box, where the triangles may end short of it. Z up and in millimetres. */
  readonly bounds?: Bounds | undefined;
  /** The whole circles among the edges of a flat shape: the centre of each, then a point on it. */
  readonly circles?: readonly (readonly number[])[];
  /** Present only where edges were asked for. */
  readonly edges?: EdgeLines;
  /** Red, green and blue from 0 to 1 for each face group, or null for a face in the colour of the shape. */
  readonly faceColors?: readonly (FaceColor | null)[];
}

export type FaceColor = readonly [red: number, green: number, blue: number];

/** Either a material or the four older keys. */
export interface ShapeAppearance {
  readonly material?: GlbScenePrimitive['material'];
  /** A CSS colour. */
  readonly color?: string;
  readonly opacity?: number;
  readonly metalness?: number;
  readonly roughness?: number;
}

/** The triangles of faces, Z up and in millimetres. Copies of a solid may share arrays, so nobody writes into them. */
export interface FaceMesh {
  readonly vertices: Float32Array;
  readonly normals: Float32Array;
  readonly triangles: Uint32Array;
  /** The faces as ranges of `triangles`. */
  readonly faceGroups: readonly FaceGroup[];
  /** u, v for each vertex; only for materials that need them. */
  readonly texCoords?: Float64Array;
  /** x, y, z, w for each vertex. */
  readonly tangents?: Float64Array;
}

export interface EdgeLines {
  /** Flat points, two for each segment. */
  readonly lines: Float32Array;
  /** The edges as ranges of numbers in `lines`. */
  readonly edgeGroups: readonly EdgeGroup[];
}
