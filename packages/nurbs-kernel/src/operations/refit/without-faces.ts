import type { BodyData, CoEdge, FaceData, LoopData } from '../../bodies/data.ts';
import { adjacencyOf } from '../../bodies/items.ts';
import { closestOnCurve } from '../../curves/closest.ts';
import { pointOn } from '../../curves/evaluate.ts';
import { add, scaled, type Vector } from '../../vectors.ts';

/** For each strip the two edges that its neighbours meet in once it is gone. */
export type Strips = ReadonlyMap<number, readonly [number, number]>;

/** A body without some faces. Its items are numbered anew. */
export interface Healed {
  readonly data: BodyData;
  /** Vertices and edges that still lie where they were, though the faces meet elsewhere now. */
  readonly looseVertices: ReadonlySet<number>;
  readonly looseEdges: ReadonlySet<number>;
  /** How far apart the two edges of a strip lie at most: about as far is the way to the new edge. */
  readonly reach: number;
  /** The old numbers of faces and edges, in the new order. */
  readonly faces: readonly number[];
  readonly edges: readonly number[];
}

/**
 * Whether the rim of some faces consists of whole loops of the faces around: then these close where the loops go, as over
 * a hole in a plate.
 */
export function fillsLoops(data: BodyData, group: ReadonlySet<number>): boolean {
  const { facesOfEdge } = adjacencyOf(data);
  const isOfGroup = ({ edge }: CoEdge) => facesOfEdge[edge]!.some((face) => group.has(face));
  return data.faces.every(({ loops }, face) => {
    if (group.has(face)) return true;
    const filled = loops.filter((loop) => loop.some(isOfGroup));
    return filled.length < loops.length && filled.every((loop) => loop.every(isOfGroup));
  });
}

/**
 * The body without faces whose place their neighbours take. Strips shrink to the edge in which their two neighbours meet,
 * what lies between strips shrinks to a corner, and other faces go with the loops that they fill. Null where the rest
 * doesn't hang together.
 */
export function withoutFaces(
  data: BodyData,
  removed: ReadonlySet<number>,
  strips: Strips,
  filling: ReadonlySet<number>,
): Healed | null {
  const { facesOfEdge } = adjacencyOf(data);
  const rails = new Set([...strips.values()].flat());
  const edgesOf = (face: number) => data.faces[face]!.loops.flat().map(({ edge }) => edge);
  const shrunk = new Set(
    [...removed]
      .filter((face) => !filling.has(face))
      .flatMap((face) => edgesOf(face).filter((edge) => !rails.has(edge))),
  );
  const corners = joinedVertices(data, shrunk);
  const replaced = new Map([...strips.values()].map(([kept, gone]) => [gone, kept]));
  const dropped = new Set([...[...filling].flatMap(edgesOf), ...shrunk]);

  /** Whether the outside is on the left of the edge, for the neighbour that keeps its edge. */
  const runsForward = (edge: number): boolean => {
    const face = facesOfEdge[edge]!.find((one) => !removed.has(one))!;
    const { loops, natural } = data.faces[face]!;
    return loops.flat().find((use) => use.edge === edge)!.forward === natural;
  };
  const healLoop = (loop: LoopData, natural: boolean): CoEdge[] =>
    loop.flatMap((use) => {
      if (dropped.has(use.edge)) return [];
      const edge = replaced.get(use.edge);
      return edge === undefined ? use : { ...use, edge, forward: runsForward(edge) !== natural };
    });
  const faces = [...data.faces.keys()].filter((face) => !removed.has(face));
  const healed = faces.map((face): FaceData => {
    const { loops, natural, ...rest } = data.faces[face]!;
    return {
      ...rest,
      natural,
      loops: loops.map((loop) => healLoop(loop, natural)).filter((loop) => loop.length > 0),
    };
  });
  const used = new Set(healed.flatMap(({ loops }) => loops.flat().map(({ edge }) => edge)));
  const edges = [...data.edges.keys()].filter((edge) => used.has(edge));
  const kept = [
    ...new Set(edges.flatMap((edge) => endsOf(data, edge).map((vertex) => corners.leader(vertex)))),
  ].filter((vertex) => vertex >= 0);
  const newEdge = new Map(edges.map((edge, at) => [edge, at]));
  const newVertex = new Map(kept.map((vertex, at) => [vertex, at]));
  const newFace = new Map(faces.map((face, at) => [face, at]));
  const vertexAfter = (vertex: number) => newVertex.get(corners.leader(vertex)) ?? -1;
  const result: BodyData = {
    vertices: kept.map((vertex) => ({ ...data.vertices[vertex]!, point: corners.middle(vertex) })),
    edges: edges.map((edge) => {
      const { start, end, ...rest } = data.edges[edge]!;
      return { ...rest, start: vertexAfter(start), end: vertexAfter(end) };
    }),
    faces: healed.map((face) => ({
      ...face,
      loops: face.loops.map((loop) =>
        loop.map((use) => ({ ...use, edge: newEdge.get(use.edge)! })),
      ),
    })),
    shells: data.shells.flatMap((shell) => {
      const left = shell.faces.flatMap(({ face, natural }) =>
        newFace.has(face) ? { face: newFace.get(face)!, natural } : [],
      );
      return left.length > 0 ? { ...shell, faces: left } : [];
    }),
  };
  if (
    !result.faces.every((face) => face.loops.length > 0 && face.loops.every(isClosedIn(result)))
  ) {
    return null;
  }
  return {
    data: result,
    looseVertices: new Set(kept.flatMap((vertex, at) => (corners.isJoined(vertex) ? [at] : []))),
    looseEdges: new Set(edges.flatMap((edge, at) => (rails.has(edge) ? [at] : []))),
    reach: Math.max(
      0,
      ...[...strips.values()].map(([one, other]) => widthBetween(data, one, other)),
    ),
    faces,
    edges,
  };
}

function widthBetween({ edges }: BodyData, one: number, other: number): number {
  const [a, b] = [edges[one]!.curve!, edges[other]!.curve!];
  const places = [0, 0.5, 1].map((share) => pointOn(a, a.from + share * (a.to - a.from)));
  return Math.max(...places.map((place) => closestOnCurve(b, place).distance));
}

const endsOf = ({ edges }: BodyData, edge: number) => [edges[edge]!.start, edges[edge]!.end];

const isClosedIn =
  ({ edges }: BodyData) =>
  (loop: LoopData): boolean =>
    loop.every((use, at) => {
      const next = loop[(at + 1) % loop.length]!;
      const { start, end } = edges[use.edge]!;
      const after = edges[next.edge]!;
      return (use.forward ? end : start) === (next.forward ? after.start : after.end);
    });

/** Vertices that become one where the edges between them shrink to nothing. */
function joinedVertices(data: BodyData, shrunk: ReadonlySet<number>) {
  const leaders = [...data.vertices.keys()];
  const leader = (vertex: number): number => {
    let at = vertex;
    while (at >= 0 && leaders[at] !== at) at = leaders[at]!;
    return at;
  };
  const joined = new Set<number>();
  for (const edge of shrunk) {
    const [start, end] = endsOf(data, edge).map(leader) as [number, number];
    leaders[Math.max(start, end)] = Math.min(start, end);
    joined.add(start).add(end);
  }
  const members = Map.groupBy(data.vertices.keys(), leader);
  return {
    leader,
    isJoined: (vertex: number) => joined.has(vertex),
    middle(vertex: number): Vector {
      const points = members.get(vertex)!.map((one) => data.vertices[one]!.point);
      return scaled(points.reduce(add), 1 / points.length);
    },
  };
}
