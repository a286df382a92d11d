import { openCornersOf } from './mending/open-edges.ts';
import type { Surface } from './mending/surface.ts';
import { nextCornerOf } from './number-edges.ts';
import { vectorAt, type Vector } from './vectors.ts';
import { weldTriangles, type MeshPart } from './weld.ts';

/** The closed lines along which the triangles of all parts have no neighbours, in the direction of their triangles. */
export function openBordersOf(parts: readonly MeshPart[]): Vector[][] {
  const { positions, corners: triangles } = weldTriangles(parts);
  const borders: Vector[][] = [];
  const waysFrom = bordersFrom({ positions, triangles });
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
function bordersFrom(surface: Surface): Map<number, number[]> {
  const { triangles } = surface;
  const waysFrom = new Map<number, number[]>();
  for (const corner of openCornersOf(surface)) {
    const ways = waysFrom.getOrInsertComputed(triangles[corner]!, () => []);
    ways.push(triangles[nextCornerOf(corner)]!);
  }
  return waysFrom;
}
