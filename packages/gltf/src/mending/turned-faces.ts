import { nextCornerOf } from '../number-edges.ts';
import type { Surface } from './surface.ts';

/**
 * Turns triangles until neighbours agree which side is outside, since authors wind a face the wrong way round now and
 * then. Undefined if there is nothing to turn, or an edge that doesn't join two triangles.
 */
export function turnFacesAlike(
  { positions, triangles }: Surface,
  { mayHaveGaps = false } = {},
): Surface | undefined {
  const opposite = findOpposites(triangles, { mayHaveGaps });
  if (opposite === undefined) return undefined;
  const isTurned = new Map<number, boolean>(); // by the first corner of each triangle
  const turned = triangles.slice();
  let hasChanged = false;
  for (let first = 0; first < triangles.length; first += 3) {
    if (isTurned.has(first)) continue;
    isTurned.set(first, false);
    const body = [first];
    for (const triangle of body) {
      for (let corner = triangle; corner < triangle + 3; corner += 1) {
        const beyond = opposite[corner]!;
        if (beyond === -1) continue;
        const other = beyond - (beyond % 3);
        const isAlike = triangles[corner] !== triangles[beyond]; // they go along the edge in opposite directions
        const isOtherTurned = isTurned.get(triangle) === isAlike;
        const known = isTurned.get(other);
        if (known === undefined) body.push(other);
        else if (known !== isOtherTurned) return undefined; // it has one side alone, like a Möbius strip
        isTurned.set(other, isOtherTurned);
      }
    }
    const count = body.filter((triangle) => isTurned.get(triangle)).length;
    const areFew = count * 2 <= body.length; // otherwise those that were kept are the ones to turn
    for (const triangle of body) {
      if (isTurned.get(triangle) !== areFew) continue;
      turned.subarray(triangle, triangle + 3).reverse();
      hasChanged = true;
    }
  }
  return hasChanged ? { positions, triangles: turned } : undefined;
}

/**
 * For the edge behind each corner, the corner before the same edge of the other triangle, or −1 at a gap and where more
 * than two meet. Undefined if neither may be. A table of our own, since a Map takes five times as long for a million edges.
 */
export function findOpposites(
  triangles: Uint32Array,
  { mayHaveGaps = false } = {},
): Int32Array | undefined {
  const opposite = new Int32Array(triangles.length).fill(-1);
  const mask = 2 ** Math.ceil(Math.log2(triangles.length + 1)) - 1;
  const firstOf = new Int32Array(mask + 1).fill(-1);
  const nextOf = new Int32Array(triangles.length);
  const crowded: number[] = [];
  let openCount = 0;
  for (let corner = 0; corner < triangles.length; corner += 1) {
    const from = triangles[corner]!;
    const to = triangles[nextCornerOf(corner)]!;
    const place = (from + to) & mask; // neighbours in the mesh stay neighbours in memory
    let other = firstOf[place]!;
    while (other !== -1) {
      const start = triangles[other]!;
      const end = triangles[nextCornerOf(other)]!;
      if ((start === from && end === to) || (start === to && end === from)) break;
      other = nextOf[other]!;
    }
    if (other === -1) {
      nextOf[corner] = firstOf[place]!;
      firstOf[place] = corner;
      openCount += 1;
    } else {
      if (opposite[other] !== -1) {
        if (!mayHaveGaps) return undefined;
        crowded.push(other, corner);
        continue;
      }
      opposite[corner] = other;
      opposite[other] = corner;
      openCount -= 1;
    }
  }
  for (const corner of crowded) {
    if (opposite[corner] !== -1) opposite[opposite[corner]!] = -1;
    opposite[corner] = -1;
  }
  return openCount === 0 || mayHaveGaps ? opposite : undefined;
}
