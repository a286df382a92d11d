import {
  compactTriangleIndices,
  isClosedTriangleMesh,
  transformNormalArray,
  transformVertexArray,
  type Bounds,
  type EdgeGroup,
  type VertexTransformOptions,
} from '@zorlen/gltf';
import {
  exactBoundsOf,
  extractShapeEdges,
  extractShapeFaces,
  type MeshTolerances,
  type OpenCascadeInstance,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import type { OpencascadeHandle } from './shapes.ts';

/** A solid in its own frame, in the axes and the unit of a file. */
export interface ShapeMesh {
  readonly positions: Float32Array;
  readonly normals: Float32Array;
  readonly indices: Uint32Array;
  readonly isClosed: boolean;
  /** How many of its faces got triangles. */
  readonly faceCount: number;
  /** The true box where the triangles end short of it, Z up and in millimetres. */
  readonly bounds: Bounds | undefined;
  /** Two points for each segment. */
  readonly lines: Float32Array;
  readonly edgeGroups: readonly EdgeGroup[];
}

export interface ShapeMeshOptions extends VertexTransformOptions {
  readonly includeEdges: boolean;
}

/** Gives each entry's mesh. Copies of one solid have one in common, wherever they are placed. */
export function meshShapes(
  oc: OpenCascadeInstance,
  entries: OpencascadeHandle,
  tolerances: MeshTolerances,
  options: ShapeMeshOptions,
): ShapeMesh[] {
  using origin = new oc.TopLoc_Location();
  using solids = new oc.TopTools_IndexedMapOfShape();
  const meshes = new Map<string, ShapeMesh>();
  return entries.map(({ shape }) => {
    using solid = shape.Located(origin);
    const key = `${solids.Add(solid)} ${solid.Orientation()}`;
    return meshes.getOrInsertComputed(key, () => meshSolid(oc, solid, tolerances, options));
  });
}

const noEdges = { lines: [], edgeGroups: [] };

function meshSolid(
  oc: OpenCascadeInstance,
  solid: TopoDS_Shape,
  tolerances: MeshTolerances,
  { includeEdges, ...axes }: ShapeMeshOptions,
): ShapeMesh {
  const { vertices, normals, triangles, faceGroups } = extractShapeFaces(oc, solid, tolerances);
  const { indices } = compactTriangleIndices({ positions: vertices, indices: triangles });
  const isSurface = indices.length > 0;
  // A wire has nothing to show but its edges.
  const { lines, edgeGroups } =
    includeEdges || !isSurface ? extractShapeEdges(oc, solid, tolerances) : noEdges;
  return {
    positions: transformVertexArray(vertices, axes),
    normals: transformNormalArray(normals, axes),
    indices,
    isClosed: isClosedTriangleMesh([{ positions: vertices, indices }]),
    faceCount: faceGroups.filter(({ count }) => count > 0).length,
    bounds: exactBoundsOf(oc, solid, vertices),
    lines: transformVertexArray(lines, axes),
    edgeGroups,
  };
}
