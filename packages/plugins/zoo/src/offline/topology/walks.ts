import type { Edge, Face, OpenCascadeInstance, Shape, Vertex } from '../native-types.ts';
import { exploredShapes } from '../subshapes.ts';

export interface EdgeEnds {
  readonly start: Vertex;
  readonly end: Vertex;
}

/** Where the edge begins and ends as it is walked. An edge that closes on itself has one vertex. */
export function edgeEnds(oc: OpenCascadeInstance, edge: Edge): EdgeEnds {
  const vertices = exploredShapes(oc, edge, 'TopAbs_VERTEX');
  const [first] = vertices;
  if (!first) throw new Error('An edge without ends has no direction.');
  const end = vertices.find((vertex) => vertex.Orientation() === 'TopAbs_REVERSED');
  const start = vertices.find((vertex) => vertex.Orientation() === 'TopAbs_FORWARD');
  return { start: start ?? first, end: end ?? first };
}

/** The face's edges, wire by wire, each wire walked from edge to edge. */
export function orientedFaceEdges(oc: OpenCascadeInstance, face: Face): Edge[] {
  return exploredShapes(oc, face, 'TopAbs_WIRE').flatMap((wire) => walkWire(oc, wire));
}

/** The wire's edges in the order in which they follow each other. */
export function walkWire(oc: OpenCascadeInstance, wire: Shape): Edge[] {
  const edges = exploredShapes(oc, wire, 'TopAbs_EDGE');
  if (edges.length < 2) return edges;
  const left = edges.map((edge) => ({ edge, ...edgeEnds(oc, edge) }));
  const walked: Edge[] = [];
  let at = 0;
  while (left.length > 0) {
    const [{ edge, end }] = left.splice(at, 1) as [(typeof left)[number]];
    walked.push(edge);
    at = Math.max(
      0,
      left.findIndex(({ start }) => start.IsSame(end)),
    );
  }
  return walked;
}
