import { numberPlaces } from './weld.ts';

/*
 * Sides of triangles. The number of a side is that of the corner where it begins, in the list of all corners.
 */

export const endOf = (triangles: ArrayLike<number>, side: number): number =>
  triangles[side % 3 === 2 ? side - 2 : side + 1]!;

/** The partner of a side that no other triangle shares. */
export const BORDER = -1;
/** The partner of a side that more than two triangles share, or that has no length. */
export const CROWDED = -2;

/** For each side the one of another triangle between the same points. */
export function partnersOf(triangles: ArrayLike<number>): Int32Array {
  const { numbers, count } = numberEdges(triangles);
  const partners = new Int32Array(triangles.length).fill(BORDER);
  const firsts = new Int32Array(count).fill(-1);
  for (const [side, edge] of numbers.entries()) {
    const first = firsts[edge]!;
    if (triangles[side] === endOf(triangles, side)) {
      partners[side] = CROWDED;
    } else if (first < 0) {
      firsts[edge] = side;
    } else if (partners[first] === BORDER) {
      partners[first] = side;
      partners[side] = first;
    } else {
      if (partners[first]! >= 0) partners[partners[first]!] = CROWDED;
      partners[first] = CROWDED;
      partners[side] = CROWDED;
    }
  }
  return partners;
}

/** How many edges belong to one triangle alone or to more than two. */
export function countOpenEdges(triangles: ArrayLike<number>): number {
  const { numbers, count } = numberEdges(triangles);
  const uses = new Uint32Array(count);
  for (const [side, edge] of numbers.entries()) {
    if (triangles[side] !== endOf(triangles, side)) uses[edge]! += 1;
  }
  return uses.reduce((open, times) => (times === 0 || times === 2 ? open : open + 1), 0);
}

function numberEdges(triangles: ArrayLike<number>): { numbers: Uint32Array; count: number } {
  const keys = new Int32Array(3 * triangles.length);
  for (let side = 0; side < triangles.length; side += 1) {
    const [from, to] = [triangles[side]!, endOf(triangles, side)];
    keys[3 * side] = Math.min(from, to);
    keys[3 * side + 1] = Math.max(from, to);
  }
  const { numbers, firsts } = numberPlaces(keys);
  return { numbers, count: firsts.length };
}
