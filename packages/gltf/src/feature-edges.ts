import { nextCornerOf, numberEdges } from './number-edges.ts';
import { faceSlivers } from './sliver-normals.ts';
import { computeNormal, dot, vectorAt } from './vectors.ts';
import { weldTriangles } from './weld.ts';

const NONE = -1;
const MATCHED = -2;

/**
 * The lines that shape a triangle mesh, as the end points of segments: first its creases, where two
 * triangles meet at the threshold angle or a greater one, then its boundary, where a neighbour is missing.
 */
export function detectEdges(
  positions: ArrayLike<number>,
  indices?: ArrayLike<number>,
  thresholdDegrees = 30,
): { positions: Float32Array<ArrayBuffer> } {
  const mesh = weldTriangles([{ positions, indices }]);
  const normals = normalsOf(mesh.positions, mesh.corners);
  const cosLimit = Math.cos((thresholdDegrees * Math.PI) / 180);

  const edges = numberEdges(mesh.corners, mesh.positions.length / 3);
  faceSlivers(normals, { ...mesh, edges });
  const waiting = new Int32Array(edges.length * 2).fill(NONE); // the corner where each edge has no neighbour yet
  const found: number[] = []; // the corners where the segments begin
  for (let corner = 0; corner < edges.length; corner += 1) {
    const edge = edges[corner]!;
    const neighbour = waiting[edge ^ 1]!;
    if (neighbour >= 0) {
      const cosine = dot(
        vectorAt(normals, Math.floor(corner / 3)),
        vectorAt(normals, Math.floor(neighbour / 3)),
      );
      if (cosine <= cosLimit) found.push(neighbour);
      waiting[edge ^ 1] = MATCHED;
    } else if (waiting[edge] === NONE) {
      waiting[edge] = corner;
    }
  }
  for (let corner = 0; corner < edges.length; corner += 1) {
    if (waiting[edges[corner]!] === corner) found.push(corner);
  }
  return { positions: segmentsAt(found, mesh.positions, mesh.corners) };
}

function normalsOf(positions: Float32Array, corners: Uint32Array): Float64Array {
  const normals = new Float64Array(corners.length);
  for (let corner = 0; corner < corners.length; corner += 3) {
    const a = vectorAt(positions, corners[corner]!);
    const b = vectorAt(positions, corners[corner + 1]!);
    const c = vectorAt(positions, corners[corner + 2]!);
    normals.set(computeNormal(a, b, c), corner);
  }
  return normals;
}

function segmentsAt(
  found: readonly number[],
  positions: Float32Array,
  corners: Uint32Array,
): Float32Array<ArrayBuffer> {
  const segments = new Float32Array(found.length * 6);
  for (const [index, corner] of found.entries()) {
    segments.set(vectorAt(positions, corners[corner]!), index * 6);
    segments.set(vectorAt(positions, corners[nextCornerOf(corner)]!), index * 6 + 3);
  }
  return segments;
}
