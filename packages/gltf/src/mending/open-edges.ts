import { numberEdges } from '../number-edges.ts';
import type { Surface } from './surface.ts';

/** The corners at which edges begin that have no triangle on their other side. */
export function openCornersOf({ positions, triangles }: Surface): number[] {
  const { edges, uses } = countEdges({ positions, triangles });
  const open: number[] = [];
  for (let corner = 0; corner < edges.length; corner += 1) {
    const edge = edges[corner]!;
    if (uses[edge]! <= uses[edge ^ 1]!) continue;
    uses[edge]! -= 1;
    open.push(corner);
  }
  return open;
}

/** The number of the edge behind each corner, and how often each is used in its direction. */
export function countEdges({ positions, triangles }: Surface) {
  const edges = numberEdges(triangles, positions.length / 3);
  const uses = new Uint32Array(edges.length * 2);
  for (const edge of edges) uses[edge]! += 1;
  return { edges, uses };
}
