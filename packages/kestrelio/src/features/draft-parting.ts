import type { BrepId, KernelEdge } from '@zorlen/nurbs-kernel';
import { _contour } from '../bodies/outlines.ts';
import { attachMethods } from '../kernel/attach-methods.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { Part } from '../parts/part.ts';
import { Edge } from '../topology/edge.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import { Wire } from '../topology/wire.ts';
import type { Axis } from '../values/axis.ts';
import { type PointLike, _direction } from '../values/vector.ts';

declare module '../parts/part.ts' {
  interface Part {
    /** The curves along which the halves of a mould meet that is pulled off in a direction, the longest first. */
    partingLine(direction: Axis | PointLike): ShapeList<Wire>;
  }
}

attachMethods(Part, {
  partingLine(direction) {
    const pull = _direction(direction, 'partingLine');
    this._requireValid('partingLine');
    return scope(() => {
      const { body, edges } = _contour(this, pull.neg(), 'partingLine');
      const wires = _loops(body.brep, edges).map(
        (chain) =>
          new Wire(chain.map((edge) => Edge._fromCurve(ext.copy_curve(ext.edge_curve(edge))))),
      );
      return _list(wires.toSorted((one, other) => other.length - one.length));
    });
  },
});

/** Edges of a body that hang together at their vertices, in chains. */
export function _loops(body: BrepId, edges: readonly KernelEdge[]): KernelEdge[][] {
  const leaders = edges.map((_, at) => at);
  const leaderOf = (edge: number): number => {
    let at = edge;
    while (leaders[at] !== at) {
      leaders[at] = leaders[leaders[at]!]!;
      at = leaders[at]!;
    }
    return at;
  };
  const firstAt = new Map<number, number>();
  for (const [at, edge] of edges.entries()) {
    for (const vertex of ext.vertex_indices(body, k.edge_vertices(edge))) {
      const first = firstAt.getOrInsert(vertex, at);
      // The chain of the earliest edge leads, so that chains come in the order of their first edges.
      const [low, high] = [leaderOf(first), leaderOf(at)].toSorted((a, b) => a - b);
      leaders[high!] = low!;
    }
  }
  const chains = Map.groupBy(edges.keys(), leaderOf);
  return [...chains.values()].map((members) => members.map((at) => edges[at]!));
}
