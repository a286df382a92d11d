import type { FaceGroup } from '../cad-topology.ts';
import { isClosedTriangleMesh } from '../closed-mesh.ts';
import { compactTriangleIndices } from '../compact-triangles.ts';
import type { FaceMesh } from './shape-geometry.ts';

export interface VisibleTriangles {
  readonly indices: Uint32Array;
  /** The face groups, numbered in their order. */
  readonly faceGroups: readonly FaceGroup[];
  /** The triangles enclose a volume, so nobody sees their insides. */
  readonly isClosed: boolean;
}

const known = new WeakMap<Uint32Array, VisibleTriangles>();

/** Leaves out triangles that show nothing. All copies of a solid have the same ones, so they are looked at once. */
export function visibleTrianglesOf({
  vertices,
  triangles,
  faceGroups,
}: FaceMesh): VisibleTriangles {
  return known.getOrInsertComputed(triangles, () => {
    const { indices, groups } = compactTriangleIndices({
      positions: vertices,
      indices: triangles,
      groups: faceGroups,
    });
    let isClosed: boolean | undefined; // takes long to find out, and not all materials go by it
    return {
      indices,
      faceGroups: groups.map((group, faceId) => ({ ...group, faceId })),
      get isClosed() {
        return (isClosed ??= isClosedTriangleMesh([{ positions: vertices, indices }]));
      },
    };
  });
}
