import type { TriangleMesh } from './kernel.ts';

/**
 * Turns triangles until neighbours agree which side is outside, since authors wind a face the wrong way round now and
 * then. Undefined if there is nothing to turn, or an edge that doesn't join two triangles.
 */
export function turnFacesAlike({ positions, triangles }: TriangleMesh): TriangleMesh | undefined {
  const opposite = findOpposites(triangles, positions.length / 3);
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

/** For the edge behind each corner, the corner before the same edge of the other triangle. */
function findOpposites(triangles: Uint32Array, pointCount: number): Int32Array | undefined {
  const opposite = new Int32Array(triangles.length).fill(-1);
  const corners = new Map<number, number>();
  for (const [corner, from] of triangles.entries()) {
    const to = triangles[corner % 3 === 2 ? corner - 2 : corner + 1]!;
    const edge = Math.min(from, to) * pointCount + Math.max(from, to);
    const other = corners.get(edge);
    if (other === undefined) {
      corners.set(edge, corner);
    } else {
      if (opposite[other] !== -1) return undefined;
      opposite[corner] = other;
      opposite[other] = corner;
    }
  }
  return corners.size * 2 === triangles.length ? opposite : undefined;
}
