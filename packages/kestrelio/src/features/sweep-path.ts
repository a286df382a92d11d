import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import { _freed } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import { ShapeList } from '../topology/shape-list.ts';
import { Wire } from '../topology/wire.ts';
import { _formatG, _typeName } from '../values/text.ts';

/** What a profile is swept along: an edge, or edges that run end to end. */
export type SweepPath = Edge | Wire | ShapeList<Edge | Wire>;

const TANGENT = Math.PI / 180; // a smaller corner counts as none: pieces that end there can't be joined safely

/** The edges of a path, end to end. */
export function _pathEdges(path: unknown): readonly Edge[] {
  const edges = path instanceof Edge ? [path] : wireOf(path)._edges;
  for (const [at, next] of edges.slice(1).entries()) {
    const edge = edges[at]!;
    const gap = edge.end.distanceTo(next.start);
    if (gap <= 1e-6 * Math.max(1, edge.length, next.length)) continue;
    throw new RangeError(
      `the sweep path is not connected: a gap of ${_formatG(gap, 4)} between ${edge.toString()} and ${next.toString()}`,
    );
  }
  return edges;
}

function wireOf(path: unknown): Wire {
  if (path instanceof Wire) return path;
  if (path instanceof ShapeList) return new Wire(path as ShapeList<Edge>);
  throw new TypeError(`a sweep path is an edge or a wire, got ${_typeName(path)}`);
}

/** Whether one edge leaves in the direction in which the other one arrives. */
const continues = (before: Edge, after: Edge) =>
  before.tangentAt(1).distanceTo(after.tangentAt(0)) <= TANGENT;

/** The path cut where it has a corner. */
export function _tangentRuns(edges: readonly Edge[]): Edge[][] {
  const runs: Edge[][] = [];
  for (const [at, edge] of edges.entries()) {
    if (at > 0 && continues(edges[at - 1]!, edge)) runs.at(-1)!.push(edge);
    else runs.push([edge]);
  }
  return runs;
}

/** Whether the path ends where it starts, and whether it does so without a corner. */
export function _closureOf(edges: readonly Edge[]): 'open' | 'corner' | 'tangent' {
  const [first, last] = [edges[0]!, edges.at(-1)!];
  const length = edges.reduce((sum, edge) => sum + edge.length, 0);
  if (last.end.distanceTo(first.start) > 1e-6 * Math.max(1, length)) return 'open';
  return continues(last, first) ? 'tangent' : 'corner';
}

/** A run of edges as one. Long ones may leave small gaps, which close as each is moved onto the end before it. */
export function _joinedRun(run: readonly Edge[]): Edge {
  let { end } = run[0]!;
  const moved = run.map((edge, at) => {
    const gap = at === 0 ? 0 : end.distanceTo(edge.start);
    const next = gap > 0 ? edge.translate(end.sub(edge.start)) : edge;
    ({ end } = next);
    return next;
  });
  return Wire._raw(moved).toEdge();
}

/** Where each edge begins and ends, as fractions of the length of all. */
export function _spansOf(edges: readonly Edge[]): (readonly [start: number, end: number])[] {
  const total = edges.reduce((sum, edge) => sum + edge.length, 0);
  let before = 0;
  return edges.map(({ length }) => {
    const start = before / total;
    before += length;
    return [start, before / total];
  });
}

/** The edge in pieces of the same length, in order. */
export function _split(edge: Edge, n: number): Edge[] {
  return cutAt(
    edge,
    Array.from({ length: n - 1 }, (_, at) => (at + 1) / n),
  );
}

/** A closed edge in two, from its start to a fraction of its length and on from there. */
export const _halves = (edge: Edge, at = 0.5): Edge[] => cutAt(edge, [at]);

function cutAt(edge: Edge, fractions: readonly number[]): Edge[] {
  return _freed([edge._copyCurve()], ([curve]) => {
    const [from, to] = k.curve_parameter_range(curve!);
    const length = ext.curve_length(curve!, from, to);
    const cuts = fractions.map(
      (fraction) => ext.curve_parameter_at_length(curve!, from, length * fraction)[0],
    );
    return [...cuts, to].map((end, at) => {
      const start = at === 0 ? from : cuts[at - 1]!;
      return Edge._fromCurve(kernelCall('sweep', () => ext.trimmed_curve(curve!, start, end)));
    });
  });
}
