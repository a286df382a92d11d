import { _chains } from './chains.ts';
import type { Edge } from './edge.ts';
import { type ShapeList, _list } from './shape-list.ts';
import { Wire } from './wire.ts';

/** The wires that loose edges add up to, such as those of an outline: closed ones, and others from one loose end or branch to the next. */
export function _joinedWires(edges: ShapeList<Edge>): ShapeList<Wire> {
  if (edges.length === 0) return _list<Wire>([]);
  const tolerance = 1e-6 * Math.max(1, edges.bbox().diagonal);
  const spans = Array.from(edges, (edge) =>
    edge.isClosed ? null : ([edge.start.toArray(), edge.end.toArray()] as const),
  );
  const [chains] = _chains(spans, tolerance);
  return _list(
    chains.map(({ curves }) =>
      Wire._raw(curves.map(([at, reversed]) => (reversed ? edges[at]!.reversed() : edges[at]!))),
    ),
  );
}
