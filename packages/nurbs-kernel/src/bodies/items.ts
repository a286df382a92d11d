import type { KernelEdge, KernelFace, KernelVertex } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput } from '../runtime/failures.ts';
import type { BodyData, EdgeData, FaceData, VertexData } from './data.ts';
import type { Curve } from '../curves/data.ts';

export function faceOf({ bodies }: Kernel, { body, index }: KernelFace): FaceData {
  return found(bodies.get(body).data.faces[index], 'face');
}

/** An edge that callers know has a curve. */
export function edgeOf(
  { bodies }: Kernel,
  { body, index }: KernelEdge,
): EdgeData & { readonly curve: Curve } {
  const edge = found(bodies.get(body).data.edges[index], 'edge');
  return { ...edge, curve: found(edge.curve, 'edge') };
}

export function vertexOf({ bodies }: Kernel, { body, index }: KernelVertex): VertexData {
  return found(bodies.get(body).data.vertices[index], 'vertex');
}

function found<Item>(item: Item | null | undefined, kind: string): Item {
  if (item) return item;
  throw invalidInput(`the body has no such ${kind} any more`);
}

/** How the items of a body hang together, by their numbers. */
export interface Adjacency {
  /** The faces that meet in each edge. A face that uses the edge twice is there once. */
  readonly facesOfEdge: readonly (readonly number[])[];
  readonly edgesOfVertex: readonly (readonly number[])[];
  /** Edges that one face uses twice. */
  readonly seams: readonly number[];
}

// Copies of a body at other places have the list of shells in common.
const known = new WeakMap<BodyData['shells'], Adjacency>();

export function adjacencyOf(data: BodyData): Adjacency {
  return known.getOrInsertComputed(data.shells, () => findAdjacency(data));
}

function findAdjacency({ vertices, edges, faces }: BodyData): Adjacency {
  const facesOfEdge: number[][] = edges.map(() => []);
  const seams = new Set<number>();
  for (const [face, { loops }] of faces.entries()) {
    for (const { edge } of loops.flat()) {
      const known = facesOfEdge[edge]!;
      if (!known.includes(face)) known.push(face);
      else if (edges[edge]!.curve) seams.add(edge);
    }
  }
  const edgesOfVertex: number[][] = vertices.map(() => []);
  for (const [edge, { start, end, curve }] of edges.entries()) {
    if (!curve) continue;
    for (const vertex of new Set([start, end])) edgesOfVertex[vertex]?.push(edge);
  }
  return { facesOfEdge, edgesOfVertex, seams: [...seams].toSorted((a, b) => a - b) };
}
