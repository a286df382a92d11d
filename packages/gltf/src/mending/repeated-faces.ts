import type { Surface } from './surface.ts';
import { findOpposites } from './turned-faces.ts';

/**
 * The same faces without their backs, which some programs write as triangles of their own, so that both sides are seen.
 * Undefined where the rest doesn't close.
 */
export function withoutBacks(mesh: Surface): Surface | undefined {
  const once = withoutRepeats(mesh);
  const { length } = once.triangles;
  const isClosed = length > 0 && findOpposites(once.triangles) !== undefined;
  return isClosed && length < mesh.triangles.length ? once : undefined;
}

/** Each triangle once, also where a second one faces the other way if backs count, and none without an area. */
export function withoutRepeats(
  { positions, triangles }: Surface,
  { doBacksCount = true } = {},
): Surface {
  const firstOf = new Int32Array(positions.length / 3).fill(-1); // by the corner with the lowest number
  const nextOf = new Int32Array(triangles.length / 3);
  const kept: number[] = [];
  for (let triangle = 0; triangle < nextOf.length; triangle += 1) {
    const [low, middle, high] = sortedCorners(triangles, triangle);
    if (low === middle || middle === high) continue;
    let other = firstOf[low]!;
    while (other !== -1) {
      const [, second, third] = sortedCorners(triangles, other);
      const isSame = doBacksCount || looksAlike(triangles, triangle, other);
      if (second === middle && third === high && isSame) break;
      other = nextOf[other]!;
    }
    if (other !== -1) continue;
    nextOf[triangle] = firstOf[low]!;
    firstOf[low] = triangle;
    kept.push(...triangles.subarray(triangle * 3, triangle * 3 + 3));
  }
  return { positions, triangles: Uint32Array.from(kept) };
}

/** Whether two triangles of the same corners look the same way. */
function looksAlike(triangles: Uint32Array, one: number, other: number): boolean {
  const first = triangles[one * 3];
  const at = [0, 1, 2].find((corner) => triangles[other * 3 + corner] === first)!;
  return triangles[other * 3 + ((at + 1) % 3)] === triangles[one * 3 + 1];
}

function sortedCorners(
  triangles: Uint32Array,
  triangle: number,
): [low: number, middle: number, high: number] {
  const corners = triangles.subarray(triangle * 3, triangle * 3 + 3);
  return corners.toSorted() as unknown as [number, number, number];
}
