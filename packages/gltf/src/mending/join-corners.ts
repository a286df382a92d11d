import { createGroups } from '../groups.ts';
import { nextCornerOf } from '../number-edges.ts';
import { openCornersOf } from './open-edges.ts';
import { placeOf, sizeOf, type Surface } from './surface.ts';
import { weldTriangles, type MeshPart } from '../weld.ts';

const NEAR = 1e-4; // the share of its size by which programs round where faces meet

/** A mesh whose triangles have their corners in common, also those that don't quite meet. */
export function joinNearCorners(part: MeshPart): Surface {
  const { positions, corners: triangles } = weldTriangles([part]);
  return joinOpenCorners({ positions, triangles }, NEAR * sizeOf({ positions }));
}

/** Makes one of corners that lie this close together, where the surface is open. */
export function joinOpenCorners(surface: Surface, distance: number): Surface {
  const { positions, triangles } = surface;
  const groups = createGroups(positions.length / 3);
  const { points, places } = openPointsOf(surface);
  let hasJoined = false;
  for (const [index, point] of points.entries()) {
    const at = point * 3;
    for (let next = index + 1; next < points.length; next += 1) {
      const other = points[next]! * 3;
      if (places[next]! - places[index]! > distance) break;
      const apart = Math.hypot(
        positions[other]! - positions[at]!,
        positions[other + 1]! - positions[at + 1]!,
        positions[other + 2]! - positions[at + 2]!,
      );
      if (apart > distance) continue;
      groups.join(points[next]!, point);
      hasJoined = true;
    }
  }
  if (!hasJoined) return surface;
  return { positions, triangles: triangles.map((point) => groups.groupOf(point)) };
}

const MOST_CUTS = 20; // of one triangle: each takes a look at all
const MOST_OPEN = 20_000; // edges: where there are more, most corners don't meet, and the time grows with their square

/** Divides triangles where their neighbours have corners in the middle of an edge. */
export function splitOpenEdges(surface: Surface, distance: number): Surface {
  let divided = surface;
  for (let cut = 0; cut < MOST_CUTS; cut += 1) {
    const next = splitOnce(divided, distance);
    if (next === undefined) break;
    divided = next;
  }
  return divided;
}

function splitOnce(surface: Surface, distance: number): Surface | undefined {
  const { positions, triangles } = surface;
  const open = openCornersOf(surface);
  if (open.length > MOST_OPEN) return undefined;
  const points = openPointsOf(surface);
  const middles = new Map<number, { readonly corner: number; readonly point: number }>(); // by triangle
  for (const corner of open) {
    const triangle = Math.floor(corner / 3);
    if (middles.has(triangle)) continue;
    const [from, to] = [triangles[corner]!, triangles[nextCornerOf(corner)]!];
    const apex = triangles[nextCornerOf(nextCornerOf(corner))]!;
    const point = findBetween(positions, points, from, to, distance);
    if (point !== undefined && point !== apex) middles.set(triangle, { corner, point });
  }
  if (middles.size === 0) return undefined;
  const parts: number[] = [];
  const divided = triangles.slice();
  for (const { corner, point } of middles.values()) {
    const next = nextCornerOf(corner);
    parts.push(point, triangles[next]!, triangles[nextCornerOf(next)]!);
    divided[next] = point;
  }
  return { positions, triangles: Uint32Array.from([...divided, ...parts]) };
}

/** One of the points that lie on the line between two others. */
function findBetween(
  positions: Float32Array,
  { points, places }: OpenPoints,
  from: number,
  to: number,
  distance: number,
): number | undefined {
  const start = positions.subarray(from * 3, from * 3 + 3);
  const way = positions.subarray(to * 3, to * 3 + 3).map((value, axis) => value - start[axis]!);
  const length = Math.hypot(...way);
  const ends = [placeOf(positions, from), placeOf(positions, to)];
  const most = Math.max(...ends) + distance;
  for (let at = firstFrom(places, Math.min(...ends) - distance); places[at]! <= most; at += 1) {
    const point = points[at]!;
    const [x, y, z] = [0, 1, 2].map((axis) => positions[point * 3 + axis]! - start[axis]!);
    if (point === from || point === to) continue;
    const along = (x! * way[0]! + y! * way[1]! + z! * way[2]!) / length;
    if (along <= distance || along >= length - distance) continue;
    const [u, v, w] = way.map((part) => (part * along) / length);
    if (Math.hypot(x! - u!, y! - v!, z! - w!) <= distance) return point;
  }
  return undefined;
}

/** The first of the places, which are sorted, that lies as far as this. */
function firstFrom(places: readonly number[], least: number): number {
  let [low, high] = [0, places.length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (places[middle]! < least) low = middle + 1;
    else high = middle;
  }
  return low;
}

interface OpenPoints {
  readonly points: readonly number[];
  /** Where each of them lies along one direction, from the lowest to the highest. */
  readonly places: readonly number[];
}

/** The ends of open edges. */
function openPointsOf(surface: Surface): OpenPoints {
  const { positions, triangles } = surface;
  const ends = openCornersOf(surface).flatMap((corner) => [
    triangles[corner]!,
    triangles[nextCornerOf(corner)]!,
  ]);
  const placed = Array.from(new Set(ends), (point) => ({
    point,
    place: placeOf(positions, point),
  }));
  placed.sort((one, other) => one.place - other.place);
  return { points: placed.map(({ point }) => point), places: placed.map(({ place }) => place) };
}
