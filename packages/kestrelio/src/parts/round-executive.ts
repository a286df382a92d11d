import type { BrepId, KernelEdge, RoundRecord, RoundRequest } from '@zorlen/nurbs-kernel';
import { _crashNote } from '../bodies/verdicts.ts';
import { _bodyBytes, _carried } from '../guard/bundle.ts';
import { _isolatedValue } from '../guard/guard.ts';
import { _traceOf, _traced, kernelCall } from '../kernel/calls.ts';
import { KernelError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import { ext } from '../kernel/module.ts';
import type { Edge } from '../topology/edge.ts';
import { _fmtPoint } from '../values/text.ts';
import { _runsOnAt } from './tangent-edges.ts';

export type RoundOperation = 'fillet' | 'chamfer' | 'fillet_preview';

/** A round that the kernel couldn't build, with the place where it failed. */
class RoundError extends KernelError {
  readonly _where: string | null;

  constructor(operation: string, record: RoundRecord, where: string | null, hint: string) {
    const { status, comment } = record;
    super(
      operation,
      `${operation} failed: ${status}${comment ? ` (${comment})` : ''}`,
      status,
      where ? `the kernel could not build ${where}; ${hint}` : hint,
    );
    this._where = where;
  }
}

/**
 * Rounds or bevels edges of a kernel body, which the caller owns, and gives the body with the result: the same one, or a
 * new one from the probe worker where `isolate` is set. `edges` are the part's own, in the order of `items`.
 */
export function _roundEdges(
  operation: RoundOperation,
  hint: string,
  body: BrepId,
  items: readonly KernelEdge[],
  edges: readonly Edge[],
  request: RoundRequest,
  isolate = false,
): BrepId {
  const [result, record] = kernelCall(
    operation,
    (): readonly [BrepId, RoundRecord] => {
      const here = () => [body, ext.round_edges(body, items, request)] as const;
      if (!isolate) return here();
      return _isolatedValue(operation, here, () => ({
        op: 'round_edges',
        bodies: [_bodyBytes(body)],
        tags: [_carried(body)],
        edges: ext.edge_indices(body, items),
        request,
      }));
    },
    hint,
  );
  if (record.status === null) return result;
  if (result !== body) ext.delete_brep(result);
  const error = new RoundError(operation, record, _roundFailure(record, edges), hint);
  throw _traced(error, ext.kernel_trace());
}

const reasons: Readonly<Record<string, string>> = {
  'the edge runs on tangentially': 'it runs on tangentially into an edge that is not selected',
  'the faces meet smoothly': 'its faces meet smoothly',
};

/** What couldn't be built, in words, as far as the kernel told. */
export function _roundFailure(record: RoundRecord, edges: readonly Edge[]): string | null {
  const subject = subjectOf(record, edges);
  const { comment = '' } = record;
  const reason = reasons[comment] ?? comment;
  return subject && (reason ? `${subject} (${reason})` : subject);
}

function subjectOf({ vertex, edge: at = -1 }: RoundRecord, edges: readonly Edge[]): string | null {
  if (vertex) return `the corner at ${_fmtPoint(vertex)}`;
  const edge = edges[at];
  if (!edge) return null;
  const start = _fmtPoint(edge.start);
  return edge.isClosed
    ? `the round of the closed edge through ${start}`
    : `the round of the edge from ${start} to ${_fmtPoint(edge.end)}`;
}

const SELECTION_HINT =
  'the kernel cannot round the selection as given, at any size; select fewer edges';

/** Runs a step that rounds edges, and tells what to do where the kernel broke down or refuses the selection. */
export function _roundCall<Result>(
  operation: RoundOperation,
  step: () => Result,
  hint: string,
): Result {
  try {
    return kernelCall(operation, step, hint);
  } catch (error) {
    if (!(error instanceof KernelError)) throw error;
    const where = error instanceof RoundError ? error._where : null;
    const note = _crashNote(error, operation);
    if (note !== null) {
      const size = operation === 'chamfer' ? 'length' : 'radius';
      const failed = where ? ` (it could not build ${where})` : '';
      throw _withHint(
        error,
        `${note}${failed}, which says nothing about the ${size} (it fits the faces around the edges): round the edges in smaller groups to find the one it fails at`,
      );
    }
    if (error.status !== 'SM_ERR_INVALID_INPUT') throw error;
    throw _withHint(
      error,
      where
        ? `the kernel cannot round the selection as given, at any size: it could not build ${where}; select fewer edges there`
        : SELECTION_HINT,
    );
  }
}

/** The same failure with other advice. */
export function _withHint(error: KernelError, hint: string | null): KernelError {
  const { operation, detail, status } = error;
  const better = new KernelError(operation, detail, status, hint);
  better.cause = error;
  return _traced(better, _traceOf(error));
}

const near = 1e-6;

/**
 * The most that rounds can take away from convex edges or add to concave ones, or null where that can't be told: for
 * edges that aren't lines or circles, that run on into edges that stay as they are, or across which a face bends: a round
 * then reaches further than between flat faces.
 */
export function _roundVolumeBound(
  edges: readonly Edge[],
  sizes: readonly number[],
  shape: 'circular' | 'blend' | 'chamfer',
): number | null {
  const rounded = new Set(edges.map((edge) => edge._identity()));
  const corners = new Map<string, { setback: number; count: number }>();
  let sum = 0;
  for (const [at, edge] of edges.entries()) {
    const { geomType: kind } = edge;
    if ((kind !== 'line' && kind !== 'circle') || bendsAcross(edge)) return null;
    const angle = angleAtCenter(edge);
    if (angle === null || _runsOnAt(edge, rounded).length > 0) return null;
    const theta = Math.min(Math.max(angle, near), Math.PI - near);
    const size = sizes[at]!;
    const half = Math.tan(theta / 2);
    const setback = shape === 'chamfer' ? size : size * half;
    const section =
      shape === 'circular' ? size ** 2 * (half - theta / 2) : (setback ** 2 * Math.sin(theta)) / 2;
    sum += section * edge.length * (kind === 'circle' ? 1 + setback / edge.radius : 1);
    for (const { point } of edge.vertices()) {
      const corner = corners.getOrInsertComputed(point.toArray().join(), () => ({
        setback: 0,
        count: 0,
      }));
      corner.setback = Math.max(corner.setback, setback);
      corner.count += 1;
    }
  }
  const atCorners = corners
    .values()
    .filter(({ count }) => count > 1)
    .reduce((total, { setback }) => total + 0.1 * setback ** 3, 0);
  return 1.1 * sum + atCorners;
}

/** Cylinders and cones are straight across the circles on them, and bend across their lines. */
const bendsAcross = (edge: Edge): boolean =>
  edge.faces().some(({ geomType }) => {
    if (geomType === 'plane') return false;
    return edge.geomType === 'line' || (geomType !== 'cylinder' && geomType !== 'cone');
  });

/** Radians between the normals of an edge's two faces. */
function angleAtCenter(edge: Edge): number | null {
  const [one, other, ...more] = edge.faces();
  if (!one || !other || more.length > 0) return null;
  const center = edge.center();
  return _orElse(
    null,
    () => (one.normalAt(center).angleTo(other.normalAt(center)) * Math.PI) / 180,
  );
}
