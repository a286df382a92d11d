/*
 * Adds `partingLine` to `Part`: it takes the contour edges of the body for a pull direction,
 * groups them with `_loops` by the vertices they share, and turns each group into a `Wire` made of
 * copied edge curves. The wires come back sorted by falling length, in a `ShapeList`.
 */
import type { BrepId, KernelEdge } from '@zorlen/nurbs-kernel';
import { _contour } from '../drawings/outlines.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { Part } from '../bodies/part.ts';
import { Edge } from '../topology/edge.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import { Wire } from '../topology/wire.ts';
import type { Axis } from '../values/axis.ts';
import { _linkedNumbers } from '../values/linked-numbers.ts';
import { type PointLike, _direction } from '../values/vector.ts';

declare module '../bodies/part.ts' {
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
  // Holds, for each vertex, the position of the first edge that touched it. `getOrInsert` returns
  // that position, so an edge is linked to the first edge at each of its vertices: if edges 0 and
  // 2 share a vertex, the pairs are [0, 0] and [0, 2].
  const firstAt = new Map<number, number>();
  const pairs = edges.flatMap((edge, at) =>
    ext
      .vertex_indices(body, k.edge_vertices(edge))
      .map((vertex) => [firstAt.getOrInsert(vertex, at), at] as const),
  );
  return _linkedNumbers(edges.length, pairs).map((chain) => chain.map((at) => edges[at]!));
}
