import {
  compactTriangleIndices,
  exactBoundsExtras,
  isClosedTriangleMesh,
  transformNormalArray,
  transformVertexArray,
} from '@zorlen/gltf';
import { countOpenEdges, exactBoundsOf, type MeshTolerances } from '@zorlen/opencascade';
import { helpersFor, type ShapeTopology } from '../native-helpers.ts';
import type { OpenCascadeInstance, Shape } from '../native-types.ts';
import { topLevelPieces } from '../pieces.ts';
import { withoutLevelBorders } from './level-borders.ts';

/** A body in its own frame, in the axes and the unit of glTF. */
export interface SolidMesh {
  readonly positions: Float32Array;
  readonly normals: Float32Array;
  /** The triangles of each face. */
  readonly faces: readonly Uint32Array[];
  readonly isClosed: boolean;
  /** Whether it is a solid, and its triangles leave gaps or look inwards. */
  readonly isBroken: boolean;
  /** Tells the true box of a body whose triangles end short of it. */
  readonly boundsExtras: ReturnType<typeof exactBoundsExtras>;
  /** Two points for each segment of the edges that are seen. */
  readonly lines: Float32Array;
  /** The topology of the same faces, in the same order. */
  readonly topology: ShapeTopology;
}

const meshes = new WeakMap<Shape, { readonly key: string; readonly mesh: SolidMesh }>();

/** Meshes the body. Asked again for the same, it gives the same arrays: OpenCascade would begin anew. */
export function meshSolid(
  oc: OpenCascadeInstance,
  shape: Shape,
  tolerances: MeshTolerances,
): SolidMesh {
  const key = `${tolerances.linearTolerance} ${tolerances.angularTolerance}`;
  const known = meshes.get(shape);
  if (known?.key === key) return known.mesh;
  const mesh = createMesh(oc, shape, tolerances);
  meshes.set(shape, { key, mesh });
  return mesh;
}

function createMesh(oc: OpenCascadeInstance, shape: Shape, tolerances: MeshTolerances): SolidMesh {
  const helpers = helpersFor(oc);
  const { vertices, normals, triangles, faceGroups } = helpers.mesh(shape, tolerances);
  const { indices, groups } = compactTriangleIndices({
    positions: vertices,
    indices: triangles,
    groups: faceGroups,
  });
  const unplaced = shape.Located(new oc.TopLoc_Location());
  const allFaces = groups.map(({ start, count }) => indices.subarray(start, start + count));
  const faces = allFaces.filter(({ length }) => length > 0);
  const isClosed = isClosedTriangleMesh([{ positions: vertices, indices }]);
  const { lines } = helpers.edges(shape, tolerances);
  return {
    positions: transformVertexArray(vertices),
    normals: transformNormalArray(normals),
    faces,
    isClosed,
    isBroken: !isClosed && isBrokenSolid(oc, shape, { vertices, triangles: indices }),
    boundsExtras: exactBoundsExtras(exactBoundsOf(oc, unplaced, vertices), {}),
    lines: transformVertexArray(withoutLevelBorders(lines, { vertices, normals, faces })),
    topology: withoutFaces(helpers.topology(shape), (index) => allFaces[index]?.length === 0),
  };
}

/** Surfaces are open, and solids may touch themselves along a line. */
export function isBrokenSolid(
  oc: OpenCascadeInstance,
  shape: Shape,
  { vertices, triangles }: { readonly vertices: Float32Array; readonly triangles: Uint32Array },
): boolean {
  const isSolid = topLevelPieces(oc, shape).every((one) => one.ShapeType() === 'TopAbs_SOLID');
  return isSolid && (countOpenEdges(vertices, triangles) > 0 || helpersFor(oc).volume(shape) < 0);
}

/** A face that is too small for a triangle has no place in the file. */
function withoutFaces(
  topology: ShapeTopology,
  isLeftOut: (index: number) => boolean,
): ShapeTopology {
  let index = -1;
  return topology.map((shell) =>
    shell.filter(() => {
      index += 1;
      return !isLeftOut(index);
    }),
  );
}
