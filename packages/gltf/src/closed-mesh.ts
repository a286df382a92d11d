import { numberEdges } from './number-edges.ts';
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
    isEveryEdgePaired(numberEdges(corners, positions.length / 3)) &&
    signedVolumeOf(positions, corners) > 0
  );
}

/** Whether each edge is used once in either direction. */
function isEveryEdgePaired(edges: Uint32Array): boolean {
  const isUsed = new Uint8Array(edges.length * 2);
  let unpaired = 0;
  for (const edge of edges) {
    if (isUsed[edge] === 1) return false;
    isUsed[edge] = 1;
    unpaired += isUsed[edge ^ 1] === 1 ? -1 : 1;
  }
  return unpaired === 0;
}

/** Six times the volume; negative when the triangles face inwards. */
function signedVolumeOf(positions: Float32Array, corners: Uint32Array): number {
  let volume = 0;
  for (let corner = 0; corner < corners.length; corner += 3) {
    const a = vectorAt(positions, corners[corner]!);
    const b = vectorAt(positions, corners[corner + 1]!);
    const c = vectorAt(positions, corners[corner + 2]!);
    volume += dot(a, cross(b, c));
  }
  return volume;
}
