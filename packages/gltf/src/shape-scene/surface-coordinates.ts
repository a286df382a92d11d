import { projectSurfaceCoordinates } from '../surface-coordinates.ts';
import type { FaceMesh } from './shape-geometry.ts';

/** Lays pictures onto the sides of the shape, a millimetre wide and high. */
export function addSurfaceCoordinates({
  vertices,
  normals,
  triangles,
  faceGroups,
}: FaceMesh): FaceMesh {
  const projected = projectSurfaceCoordinates({ positions: vertices, normals, indices: triangles });
  return {
    vertices: projected.positions,
    normals: projected.normals,
    triangles: projected.indices,
    faceGroups,
    texCoords: Float64Array.from(projected.texCoords),
    tangents: Float64Array.from(projected.tangents),
  };
}
