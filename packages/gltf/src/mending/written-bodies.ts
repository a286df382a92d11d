import { numberEdges } from '../number-edges.ts';
import { weldCorners } from './mend-triangles.ts';
import { partAtEdges } from './parted-edges.ts';
import { joinSurfaces, measureSurface, separateCorners, type Surface } from './surface.ts';
import { findOpposites } from './turned-faces.ts';

const FEWEST = 4; // triangles of a solid: a sheet may have two, back to back

/**
 * The same triangles, but each body of a file has corners of its own, and so have the walls of one that meet in an edge.
 * Undefined where no edge has more than two triangles, or where it can't be told which belong together.
 */
export function partBodies(surface: Surface): Surface | undefined {
  if (findOpposites(surface.triangles)) return undefined;
  const parted: Surface[] = [];
  for (const body of writtenBodies(surface)) {
    const isSheet = body.triangles.length < FEWEST * 3;
    const own = findOpposites(body.triangles) ? body : partOutward(body);
    if (isSheet || !own) return undefined;
    parted.push(own);
  }
  return parted.length > 0 ? joinSurfaces(parted) : undefined;
}

/**
 * The closed surfaces of a file, one after the other as programs write them. Those of bodies that touch can't be told
 * apart by their corners. There are none if a surface stays open.
 */
function writtenBodies({ positions, triangles }: Surface): Surface[] {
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
  return openCount === 0 ? bodies : [];
}

function partOutward(body: Surface): Surface | undefined {
  if (measureSurface(body).volume >= 0) return partAtEdges(body);
  const parted = partAtEdges({ ...body, triangles: body.triangles.toReversed() });
  return parted && { ...parted, triangles: parted.triangles.toReversed() };
}
