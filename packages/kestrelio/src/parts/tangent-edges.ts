import { _orElse } from '../kernel/fallback.ts';
import { Edge } from '../topology/edge.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import type { Vertex } from '../topology/vertex.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { _fmtPoint } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';

declare module '../topology/edge.ts' {
  interface Edge {
    /** The edge and all that continue it smoothly, which a round or a bevel along it runs on into. */
    tangentChain(): ShapeList<Edge>;
  }
}

attachMethods(Edge, {
  tangentChain() {
    return _list(_tangentChains([this])[0]);
  },
});

/** Degrees up to which the kernel takes two directions for one, and rounds on from one edge into the next. */
export const _FILLET_TANGENT_DEG = (0.01 * 180) / Math.PI;

/** Degrees between two lines, whichever way they run. */
export const _betweenLines = (one: Vector, other: Vector): number => {
  const angle = one.angleTo(other);
  return Math.min(angle, 180 - angle);
};

const isSame = (one: Vector, other: Vector) => one.angleTo(other) < _FILLET_TANGENT_DEG;

const ownerOf = (edge: Edge) => (edge._e === null ? null : edge._owner);

/** Whether the edge `next` continues `edge` at a vertex of both, with the same two faces or with faces that continue them. */
export function _continues(edge: Edge, next: Edge, vertex: Vertex): boolean {
  const { point } = vertex;
  const leaving = _leaving(next, point);
  const isAhead = _leaving(edge, point).some((back) =>
    leaving.some((onward) => isSame(back.neg(), onward)),
  );
  if (!isAhead) return false;
  const [faces, nextFaces] = [edge.faces(), next.faces()];
  if (faces.length !== 2 || nextFaces.length !== 2) return false;
  return _orElse(false, () => {
    const [a, b] = faces.map((face) => face.normalAt(point)) as [Vector, Vector];
    const [c, d] = nextFaces.map((face) => face.normalAt(point)) as [Vector, Vector];
    const pairUp = (isSame(a, c) && isSame(b, d)) || (isSame(a, d) && isSame(b, c));
    return pairUp && next.convexity !== 'smooth';
  });
}

/** The unit directions in which an edge leaves a point of it: a closed one has two. */
function _leaving(edge: Edge, point: Vector): Vector[] {
  const near = 1e-6 * Math.max(1, edge.length);
  return [
    ...(edge.start.isClose(point, near) ? [edge.tangentAt(0)] : []),
    ...(edge.end.isClose(point, near) ? [edge.tangentAt(1).neg()] : []),
  ];
}

/** The edges with all that continue them, and for each the place of the selected edge from which it was reached. */
export function _tangentChains(edges: readonly Edge[]): [edges: Edge[], sources: number[]] {
  const found = [...edges];
  const sources = edges.map((_, at) => at);
  const known = new Set(edges.map((edge) => edge._identity()));
  for (let at = 0; at < found.length; at += 1) {
    const edge = found[at]!;
    if (!ownerOf(edge)) continue;
    for (const vertex of edge.vertices()) {
      for (const next of vertex.edges()) {
        if (known.has(next._identity()) || !_continues(edge, next, vertex)) continue;
        known.add(next._identity());
        found.push(next);
        sources.push(sources[at]!);
      }
    }
  }
  return [found, sources];
}

/**
 * The selected edges in runs, each in order: places in the list. A run goes the way of its first selected edge, and a
 * closed one begins with it.
 */
export function _lawChains(edges: readonly Edge[]): number[][] {
  const places = new Map(edges.map((edge, at) => [edge._identity(), at]));
  const chains: number[][] = [];
  const isTaken = new Set<number>();
  for (const [at, edge] of edges.entries()) {
    if (isTaken.has(at)) continue;
    isTaken.add(at);
    const [start, end] = [vertexAt(edge, edge.start), vertexAt(edge, edge.end)];
    const walk = (from: Vertex | undefined) => {
      const run: number[] = [];
      let current = edge;
      let vertex = from;
      while (vertex && ownerOf(current)) {
        const here = vertex;
        const next = here
          .edges()
          .find(
            (one) =>
              places.has(one._identity()) &&
              one._identity() !== current._identity() &&
              _continues(current, one, here),
          );
        const place = next && places.get(next._identity())!;
        if (place === undefined || isTaken.has(place)) break;
        isTaken.add(place);
        run.push(place);
        current = edges[place]!;
        vertex = current.vertices().find((one) => one._identity() !== here._identity());
      }
      return run;
    };
    const forward = edge.isClosed ? [] : walk(end);
    const backward = edge.isClosed ? [] : walk(start);
    chains.push([...backward.toReversed(), at, ...forward]);
  }
  return chains;
}

function vertexAt(edge: Edge, point: Vector): Vertex | undefined {
  const near = 1e-9 * Math.max(1, edge.length);
  return edge.vertices().find((vertex) => vertex.point.isClose(point, near));
}

/** Whether an edge runs on into one that isn't among the others, and at which of its vertices. */
export function _runsOnAt(edge: Edge, among: ReadonlySet<string>): Vertex[] {
  if (!ownerOf(edge)) return [];
  return edge
    .vertices()
    .filter((vertex) =>
      vertex.edges().some((next) => !among.has(next._identity()) && _continues(edge, next, vertex)),
    );
}

/** Advice where an edge was selected without those that continue it. */
export function _runOnHint(selection: readonly Edge[], what: string): string | null {
  const selected = new Set(selection.map((edge) => edge._identity()));
  for (const edge of selection) {
    const places = _runsOnAt(edge, selected).map(({ point }) => _fmtPoint(point));
    if (places.length === 0) continue;
    const verb = what === 'chamfer' ? 'bevel' : 'round';
    return `the edge from ${_fmtPoint(edge.start)} to ${_fmtPoint(edge.end)} runs on tangentially into an edge that is not selected at ${places.join(' and ')}, which the kernel cannot always ${verb} alone; select the whole run (propagate: true, the default, or edge.tangentChain())`;
  }
  return null;
}
