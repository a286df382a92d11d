import { nextCornerOf } from './number-edges.ts';
import { cross, dot, vectorAt } from './vectors.ts';
import { weldTriangles, type MeshPart } from './weld.ts';

/**
 * Whether the parts together enclose a volume: every edge belongs to exactly two triangles, and all
 * triangles are wound counter-clockwise seen from outside.
 */
export function isClosedTriangleMesh(parts: readonly MeshPart[]): boolean {
  const { positions, corners, isComplete } = weldTriangles(parts);
  return (
    isComplete &&
    isEveryEdgePaired(corners, positions.length / 3) &&
    signedVolumeOf(positions, corners) > 0
  );
}

/**
 * Whether each edge is used once in either direction. It looks at one vertex after the other: at the vertices that its
 * triangles lead to, and at those that they come from. Numbering all edges took three times as long.
 */
export function isEveryEdgePaired(corners: Uint32Array, vertexCount: number): boolean {
  const lastAt = new Int32Array(vertexCount).fill(-1); // the last corner at each vertex
  const earlierAt = new Int32Array(corners.length); // and the one before each corner at the same vertex
  for (let corner = 0; corner < corners.length; corner += 1) {
    const vertex = corners[corner]!;
    earlierAt[corner] = lastAt[vertex]!;
    lastAt[vertex] = corner;
  }
  const reachedFrom = new Int32Array(vertexCount).fill(-1);
  for (let vertex = 0; vertex < vertexCount; vertex += 1) {
    const last = lastAt[vertex]!;
    for (let corner = last; corner !== -1; corner = earlierAt[corner]!) {
      const next = corners[nextCornerOf(corner)]!;
      if (reachedFrom[next] === vertex) return false;
      reachedFrom[next] = vertex;
    }
    for (let corner = last; corner !== -1; corner = earlierAt[corner]!) {
      const previous = corners[corner % 3 === 0 ? corner + 2 : corner - 1]!;
      if (reachedFrom[previous] !== vertex) return false;
    }
  }
  return true;
}

/** Six times the volume; negative when the triangles face inwards. */
export function signedVolumeOf(positions: Float32Array, corners: Uint32Array): number {
  let volume = 0;
  for (let corner = 0; corner < corners.length; corner += 3) {
    const a = vectorAt(positions, corners[corner]!);
    const b = vectorAt(positions, corners[corner + 1]!);
    const c = vectorAt(positions, corners[corner + 2]!);
    volume += dot(a, cross(b, c));
  }
  return volume;
}
