import { badRequest } from '../errors.ts';
import type { Edge, Face, OpenCascadeInstance, Shape } from '../native-types.ts';
import { exploredShapes, ShapeIndex, subShapes } from '../subshapes.ts';
import { edgeEnds } from './walks.ts';

/** The faces that have the edge, in the order of the shape. */
export function facesOfEdge(oc: OpenCascadeInstance, shape: Shape, edge: Edge): Face[] {
  return subShapes(oc, shape, 'TopAbs_FACE').filter((face) => hasEdge(oc, face, edge));
}

function hasEdge(oc: OpenCascadeInstance, face: Shape, edge: Edge): boolean {
  return exploredShapes(oc, face, 'TopAbs_EDGE').some((other) => other.IsSame(edge));
}

/** The edges that all side faces have in common and that reach all end faces. */
export function edgesBetween(
  oc: OpenCascadeInstance,
  sideFaces: readonly Face[],
  endFaces: readonly Face[],
): Edge[] {
  const [first, ...others] = sideFaces;
  if (!first) return [];
  let candidates = subShapes(oc, first, 'TopAbs_EDGE').filter((edge) =>
    others.every((face) => hasEdge(oc, face, edge)),
  );
  if (others.length === 0) {
    candidates = candidates.filter((edge) => !endFaces.some((face) => hasEdge(oc, face, edge)));
  }
  for (const face of endFaces) {
    const corners = new ShapeIndex(oc, face, ['TopAbs_VERTEX']);
    candidates = candidates.filter((edge) =>
      exploredShapes(oc, edge, 'TopAbs_VERTEX').some((vertex) => corners.has(vertex)),
    );
  }
  return candidates;
}

/** The edge across the face: the first that doesn't touch the given one, else the last other edge. */
export function oppositeEdge(oc: OpenCascadeInstance, face: Face, edge: Edge): Edge {
  const ends = new ShapeIndex(oc, edge, ['TopAbs_VERTEX']);
  const others = edgesWithoutSeams(oc, face).filter((other) => !other.IsSame(edge));
  const opposite =
    others.find((other) =>
      exploredShapes(oc, other, 'TopAbs_VERTEX').every((vertex) => !ends.has(vertex)),
    ) ?? others.at(-1);
  if (!opposite) throw badRequest('No opposite edge on this face');
  return opposite;
}

/** The edge of the face that meets the given one at its end ("next") or at its start. */
export function adjacentEdge(
  oc: OpenCascadeInstance,
  face: Face,
  edge: Edge,
  which: 'next' | 'previous',
): Edge | undefined {
  const { start, end } = edgeEnds(oc, edge);
  const corner = which === 'next' ? end : start;
  return edgesWithoutSeams(oc, face).find(
    (other) =>
      !other.IsSame(edge) &&
      exploredShapes(oc, other, 'TopAbs_VERTEX').some((vertex) => vertex.IsSame(corner)),
  );
}

/** A seam is where a face that closes on itself, such as a cylinder's, meets itself. */
function edgesWithoutSeams(oc: OpenCascadeInstance, face: Face): Edge[] {
  return subShapes(oc, face, 'TopAbs_EDGE').filter((edge) => !oc.BRep_Tool.IsClosed(edge, face));
}
