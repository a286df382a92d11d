import { cross, type Vector } from '@zorlen/kinematics/vectors';
import { Earcut } from 'three/src/extras/Earcut.js';

/** Gives the corners of a polygon's triangles, three places in the polygon for each, in the polygon's own sense. */
export function triangulate(count: number, cornerAt: (place: number) => Vector): readonly number[] {
  if (count === 3) return [0, 1, 2];
  if (count < 3) return [];
  const corners = Array.from({ length: count }, (_, place) => cornerAt(place));
  if (count === 4) return isFirstDiagonalBetter(corners) ? [0, 1, 2, 0, 2, 3] : [1, 2, 3, 1, 3, 0];
  const [u, v] = planeOf(corners);
  const triangles = Earcut.triangulate(
    corners.flatMap((corner) => [corner[u]!, corner[v]!]),
    [],
  );
  // Where nothing is left of a polygon, such as one that crosses itself, all of its corners are kept.
  return triangles.length > 0 ? triangles : fan(count);
}

/**
 * The better diagonal of a quadrilateral gives the smaller triangles. Of one with an inner corner it is the one that lies
 * inside, and a bent one has no more surface than it needs.
 */
function isFirstDiagonalBetter([a, b, c, d]: readonly Vector[]): boolean {
  const first = areaOf(a!, b!, c!) + areaOf(a!, c!, d!);
  const second = areaOf(b!, c!, d!) + areaOf(b!, d!, a!);
  return first <= second * (1 + 1e-6); // flat ones have the same either way
}

/** Twice the area of a triangle. */
function areaOf(a: Vector, b: Vector, c: Vector): number {
  const [u, v] = [b, c].map((corner) => corner.map((value, axis) => value - a[axis]!));
  return Math.hypot(...cross(u as unknown as Vector, v as unknown as Vector));
}

function fan(count: number): number[] {
  return Array.from({ length: count - 2 }, (_, index) => [0, index + 1, index + 2]).flat();
}

/** The two axes along which the polygon looks largest, in the order that keeps its sense. */
function planeOf(corners: readonly Vector[]): readonly [u: number, v: number] {
  const area = [0, 0, 0]; // twice that of the shadow along each axis
  for (const [place, corner] of corners.entries()) {
    const next = corners[(place + 1) % corners.length]!;
    for (const axis of [0, 1, 2]) {
      const u = (axis + 1) % 3;
      const v = (axis + 2) % 3;
      area[axis]! += corner[u]! * next[v]! - corner[v]! * next[u]!;
    }
  }
  const sizes = area.map(Math.abs);
  const axis = sizes.indexOf(Math.max(...sizes));
  const u = (axis + 1) % 3;
  const v = (axis + 2) % 3;
  return area[axis]! < 0 ? [v, u] : [u, v];
}

/** Makes the back of each triangle its front. */
export function turnOver(triangles: Uint32Array): void {
  for (let corner = 0; corner < triangles.length; corner += 3) {
    const second = triangles[corner + 1]!;
    triangles[corner + 1] = triangles[corner + 2]!;
    triangles[corner + 2] = second;
  }
}
