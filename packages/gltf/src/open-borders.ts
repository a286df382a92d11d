import { nextCornerOf, numberEdges } from './number-edges.ts';
import { vectorAt, type Vector } from './vectors.ts';
import { weldTriangles, type MeshPart } from './weld.ts';

/** The closed lines along which the triangles of all parts have no neighbours, in the direction of their triangles. */
export function openBordersOf(parts: readonly MeshPart[]): Vector[][] {
  const { positions, corners } = weldTriangles(parts);
  const borders: Vector[][] = [];
  const waysFrom = bordersFrom(corners, positions.length / 3);
  for (const [start, ways] of waysFrom) {
    while (ways.length > 0) {
      const border: Vector[] = [];
      let vertex = start;
      // As many edges lead to each vertex as away from it, so every way ends where it began.
      do {
        border.push(vectorAt(positions, vertex));
        vertex = waysFrom.get(vertex)!.pop()!;
      } while (vertex !== start);
      borders.push(border);
    }
  }
  return borders;
}

/** For each vertex of the border, those that an edge leads to from there. */
function bordersFrom(corners: Uint32Array, vertexCount: number): Map<number, number[]> {
  const edges = numberEdges(corners, vertexCount);
  const uses = new Uint32Array(edges.length * 2); // how often each direction of an edge is used
  for (const edge of edges) uses[edge]! += 1;
  const waysFrom = new Map<number, number[]>();
  for (const [corner, edge] of edges.entries()) {
    if (uses[edge]! <= uses[edge ^ 1]!) continue;
    uses[edge]! -= 1;
    const ways = waysFrom.getOrInsertComputed(corners[corner]!, () => []);
    ways.push(corners[nextCornerOf(corner)]!);
  }
  return waysFrom;
}
