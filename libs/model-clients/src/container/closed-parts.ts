import { weld } from '@zorlen/gltf';

/**
 * Whether the triangles are closed parts, one behind the other, as STL files have them. The file doesn't tell where a
 * part ends, so it ends wherever no edge is open. Where parts touch, they seem to be one body with edges of four
 * triangles; a part that has such edges itself isn't closed.
 */
export function areClosedParts(positions: ArrayLike<number>): boolean {
  const { positions: distinct, ids } = weld([positions]);
  const vertices = ids[0]!;
  const uses = new Map<number, number>(); // of the edges of this part, by its triangles until here
  let openEdges = 0;
  for (let corner = 0; corner < vertices.length; corner += 3) {
    const triangle = vertices.subarray(corner, corner + 3);
    if (new Set(triangle).size < 3) continue;
    for (const [side, vertex] of triangle.entries()) {
      const next = triangle[(side + 1) % 3]!;
      const edge = Math.min(vertex, next) * distinct.length + Math.max(vertex, next);
      const count = (uses.get(edge) ?? 0) + 1;
      if (count > 2) return false;
      uses.set(edge, count);
      openEdges += count === 1 ? 1 : -1;
    }
    if (openEdges === 0) uses.clear();
  }
  return openEdges === 0;
}
