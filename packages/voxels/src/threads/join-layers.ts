import { COMMON_EDGES, PATCH_AT } from '../cell-patches.ts';
import type { MeshChunk, WriteMesh } from '../mesh-buffer.ts';
import { BELOW, FACE, type Seams } from '../passed-blocks.ts';

/**
 * Takes the meshes of a body's layers from bottom to top, and writes them as the one mesh that they are. The numbers of
 * their vertices are changed in place.
 */
export function createLayerJoiner(
  blocksInLayer: number,
  write: WriteMesh,
): (chunks: readonly MeshChunk[], seams: Seams) => void {
  let lastStart = 0;
  let start = 0;
  let lastAbove: Seams['above'] = new Map();
  return (chunks, { below, above }) => {
    const vertexBelow = (place: number) => {
      const edge = COMMON_EDGES[place % COMMON_EDGES.length]!;
      const cell = Math.floor(place / COMMON_EDGES.length);
      const block = below[Math.floor(cell / FACE)]! - blocksInLayer;
      const { numbers, inside } = lastAbove.get(block)!;
      return lastStart + numbers[cell % FACE]! + PATCH_AT[12 * inside[cell % FACE]! + edge]!;
    };
    let count = 0;
    for (const { vertices, triangles } of chunks) {
      let kept = 0;
      for (let at = 0; at < triangles.length; at++) {
        const vertex = triangles[at]!;
        triangles[kept++] = vertex < BELOW ? start + vertex : vertexBelow(vertex - BELOW);
        // Cells below that share a vertex are known only now.
        if (at % 3 === 2 && isLine(triangles, kept - 3)) kept -= 3;
      }
      write({ vertices, triangles: triangles.subarray(0, kept) });
      count += vertices.length / 3;
    }
    lastStart = start;
    start += count;
    lastAbove = above;
  };
}

function isLine(triangles: Uint32Array, at: number): boolean {
  const a = triangles[at];
  const b = triangles[at + 1];
  const c = triangles[at + 2];
  return a === b || b === c || c === a;
}
