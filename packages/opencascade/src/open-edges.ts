import { weld } from '@zorlen/gltf';

/**
 * Counts the edges that the triangles use more often in one direction than in the other. A solid's mesh has none, also
 * where parts of it touch along a line, so that four triangles meet there.
 */
export function countOpenEdges(vertices: Float32Array, triangles: ArrayLike<number>): number {
  const { positions, ids } = weld([vertices]);
  const vertexCount = positions.length / 3;
  const at = (corner: number) => ids[0]![triangles[corner]!]!;
  // Two numbers for each edge, one for each direction, so that both stand together once they are sorted.
  const uses = Float64Array.from({ length: triangles.length }, (_, corner) => {
    const [from, to] = [at(corner), at(corner % 3 === 2 ? corner - 2 : corner + 1)];
    if (from === to) return -1;
    return 2 * (Math.min(from, to) * vertexCount + Math.max(from, to)) + Number(from < to);
  }).toSorted();
  let openCount = 0;
  let balance = 0;
  for (const [index, use] of uses.entries()) {
    if (use < 0) continue;
    balance += use % 2 === 0 ? 1 : -1;
    const isLast = Math.floor(use / 2) !== Math.floor((uses[index + 1] ?? Infinity) / 2);
    if (!isLast) continue;
    if (balance !== 0) openCount += 1;
    balance = 0;
  }
  return openCount;
}
