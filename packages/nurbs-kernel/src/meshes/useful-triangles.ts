import { numberPlaces } from './weld.ts';

/** The numbers of the triangles that have three different corners, and aren't there twice or folded onto each other. */
export function usefulTriangles(corners: Uint32Array): Int32Array {
  const keys = new Int32Array(corners.length);
  for (let at = 0; at < corners.length; at += 3) {
    keys.set(corners.subarray(at, at + 3).toSorted(), at);
  }
  const { numbers, firsts } = numberPlaces(keys);
  const senses = new Int32Array(firsts.length);
  for (const [triangle, number] of numbers.entries()) {
    const [a, b, c] = corners.subarray(3 * triangle, 3 * triangle + 3) as unknown as Triple;
    if (a === b || b === c || c === a) continue;
    senses[number]! += (a < b && b < c) || (b < c && c < a) || (c < a && a < b) ? 1 : -1;
  }
  return Int32Array.from(firsts.filter((_, number) => senses[number] !== 0));
}

type Triple = [number, number, number];

/** The corners of some triangles alone. */
export function cornersOf(corners: Uint32Array, triangles: Int32Array): Uint32Array {
  const own = new Uint32Array(3 * triangles.length);
  for (const [at, triangle] of triangles.entries()) {
    own.set(corners.subarray(3 * triangle, 3 * triangle + 3), 3 * at);
  }
  return own;
}
