import { countEdges } from './mending/open-edges.ts';
import { nextCornerOf } from './number-edges.ts';
import { add, vectorAt, type Vector } from './vectors.ts';
import { weldTriangles, type MeshPart } from './weld.ts';

/** How the triangles of a mesh meet. An edge is regular when two of them share it, wound alike. */
export interface MeshTopology {
  readonly totalEdges: number;
  readonly irregularEdges: number;
  /** Irregular edges of one triangle alone. */
  readonly openBoundaryEdges: number;
  /** Irregular edges of three triangles or more. */
  readonly nonManifoldEdges: number;
  /** The middle of the open boundary, near which there is mostly a hole. */
  readonly boundaryCentroid: Vector | null;
}

/** Tells why a mesh isn't closed. */
export function measureMeshTopology(parts: readonly MeshPart[]): MeshTopology {
  const { positions, corners } = weldTriangles(parts);
  const { edges, uses } = countEdges({ positions, triangles: corners });
  const topology = { totalEdges: 0, irregularEdges: 0, openBoundaryEdges: 0, nonManifoldEdges: 0 };
  for (let edge = 0; edge < uses.length; edge += 2) {
    const triangles = uses[edge]! + uses[edge + 1]!;
    if (triangles === 0) break; // edges are numbered without gaps
    topology.totalEdges += 1;
    if (uses[edge] === 1 && uses[edge + 1] === 1) continue;
    topology.irregularEdges += 1;
    if (triangles === 1) topology.openBoundaryEdges += 1;
    if (triangles > 2) topology.nonManifoldEdges += 1;
  }

  const ends: number[] = []; // the corners between which the mesh is open
  for (const [corner, edge] of edges.entries()) {
    const isOpen = uses[edge] === 1 && uses[edge ^ 1] === 0;
    if (isOpen) ends.push(corner, nextCornerOf(corner));
  }
  return {
    ...topology,
    boundaryCentroid: centroidOf(ends.map((corner) => vectorAt(positions, corners[corner]!))),
  };
}

function centroidOf(points: readonly Vector[]): Vector | null {
  if (points.length === 0) return null;
  const [x, y, z] = points.reduce((sum, point) => add(sum, point));
  return [x / points.length, y / points.length, z / points.length];
}
