import { countOpenEdges, endOf, partnersOf } from './sides.ts';
import { cornersOf, usefulTriangles } from './useful-triangles.ts';
import { numberPlaces } from './weld.ts';

// Shares of the largest coordinate: files have single precision, or texts of six digits.
const ROUNDING = [1e-7, 1e-6, 4e-6, 1e-5, 4e-5];

/**
 * The triangles with one corner where several differ only by what files round away. Many programs mesh each face by
 * itself, and its rim then lies a little beside that of its neighbour. Corners are joined no farther than it takes to
 * close the mesh, so that small details stay.
 */
export function joinRounded(vertices: Float64Array, triangles: Uint32Array): Uint32Array {
  const largest = vertices.reduce((most, value) => Math.max(most, Math.abs(value)), 0);
  const openCount = (corners: Uint32Array) =>
    countOpenEdges(cornersOf(corners, usefulTriangles(corners)));
  let best = triangles;
  let left = openCount(best);
  const loose = left > 0 ? pointsOfOpenSides(triangles) : [];
  for (const share of ROUNDING) {
    if (left === 0) break;
    const joined = joinWithin(vertices, loose, share * largest);
    const corners = triangles.map((point) => joined.get(point) ?? point);
    const open = openCount(corners);
    if (open < left) [best, left] = [corners, open];
  }
  return best;
}

function pointsOfOpenSides(triangles: Uint32Array): number[] {
  const points = new Set<number>();
  for (const [side, partner] of partnersOf(triangles).entries()) {
    if (partner < 0) points.add(triangles[side]!).add(endOf(triangles, side));
  }
  return [...points];
}

/** For each of the points the one that it becomes. */
function joinWithin(
  vertices: Float64Array,
  points: readonly number[],
  distance: number,
): Map<number, number> {
  let joined = Uint32Array.from(points);
  // Neighbours may lie on two sides of a cell's border, but not in all of the grids that are shifted by half a cell.
  for (let shifts = 0; shifts < 8; shifts += 1) {
    const cells = new Int32Array(3 * points.length);
    for (const [at, point] of joined.entries()) {
      for (let axis = 0; axis < 3; axis += 1) {
        const shift = (shifts >> axis) & 1;
        cells[3 * at + axis] = Math.floor(vertices[3 * point + axis]! / (2 * distance) + shift / 2);
      }
    }
    const { numbers, firsts } = numberPlaces(cells);
    const before = joined;
    joined = numbers.map((number) => before[firsts[number]!]!);
  }
  return new Map(points.map((point, at) => [point, joined[at]!]));
}
