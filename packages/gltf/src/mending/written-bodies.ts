import { numberEdges } from '../number-edges.ts';
import { weldCorners } from './mend-triangles.ts';
import { separateCorners, type Surface } from './surface.ts';

/**
 * The closed surfaces of a file, one after the other as programs write them. Those of bodies that touch can't be told
 * apart by their corners. Undefined where a surface stays open.
 */
export function partWrittenBodies({ positions, triangles }: Surface): Surface[] | undefined {
  const edges = numberEdges(triangles, positions.length / 3);
  const balances = new Int32Array(triangles.length); // how much more often an edge was passed one way than the other
  const bodies: Surface[] = [];
  let openCount = 0;
  let start = 0;
  for (const [corner, edge] of edges.entries()) {
    const before = balances[edge >> 1]!;
    const after = before + (edge % 2 === 0 ? 1 : -1);
    balances[edge >> 1] = after;
    openCount += Math.abs(after) - Math.abs(before);
    if (openCount > 0 || corner % 3 !== 2) continue;
    const body = { positions, triangles: triangles.subarray(start, corner + 1) };
    bodies.push(weldCorners(separateCorners(body))); // without the corners of the others
    start = corner + 1;
  }
  return openCount === 0 ? bodies : undefined;
}
