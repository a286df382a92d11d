import { openCornersOf, weldTriangles } from '@zorlen/gltf';

/**
 * Counts the sides of triangles that have no other triangle beyond them. A solid's mesh has none, also where parts of it
 * touch along a line, so that four triangles meet there.
 */
export function countOpenEdges(vertices: Float32Array, triangles: ArrayLike<number>): number {
  const { positions, corners } = weldTriangles([{ positions: vertices, indices: triangles }]);
  return openCornersOf({ positions, triangles: corners }).length;
}
