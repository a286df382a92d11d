import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { kernelCall, _traced } from '../kernel/calls.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import { BrepHandle } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { Part } from '../parts/part.ts';
import type { Sketch } from '../sketches/sketch.ts';
import type { Edge } from '../topology/edge.ts';
import { _formatG } from '../values/text.ts';

const WIDEST_GAP = 1e-4; // of a part's size: a wider one is a defect that no tolerance may hide
const SAMPLES = 16;

/** Calls a step, and answers null where modelling fails. A crash of the kernel is none of its results. */
export function _attempt<Result>(step: () => Result): Result | null {
  try {
    return step();
  } catch (error) {
    if (_isCrash(error)) throw _crashOf(error);
    if (error instanceof ModelingError) return null;
    throw error;
  }
}

/** A solid that was joined of pieces, if nothing is wrong with it. */
export function _soundSolid(part: Part, hint: string): Part {
  const solid = _tolerant(part);
  const problem = solid._solidProblem(null, true);
  if (problem === null) return solid;
  throw new ModelingError(`sweep: the result is ${problem} (${hint})`);
}

/** The part, or where joining left small gaps, a copy whose tolerances cover them. */
export function _tolerant(part: Part): Part {
  return (
    _attempt(() => {
      const gaps = gapsOf(part._brep);
      const widest = Math.max(gaps.edge_face, gaps.vertex_edge, gaps.vertex_face);
      if (!gaps.violated || widest > WIDEST_GAP * part._extent()) return part;
      using copy = new BrepHandle(part._copyBrep());
      kernelCall('sweep', () => ext.update_tolerances(copy.brep));
      return gapsOf(copy.brep).violated ? part : part._like(copy.release());
    }) ?? part
  );
}

const gapsOf = (brep: number) => kernelCall('sweep', () => ext.tolerance_gaps(brep));

/** How far a profile in its own frame reaches from the path. */
export function _reachOf(local: Sketch): number {
  const distances = local
    .edges()
    .flatMap((edge) =>
      Array.from({ length: SAMPLES + 1 }, (_, at) => edge.pointAt(at / SAMPLES).length),
    );
  return Math.max(...distances);
}

/** The error with the path's tightest bend, where the profile may be too large for it. */
export function _bendError(
  error: unknown,
  local: Sketch,
  edges: readonly Edge[],
  hint: string,
): unknown {
  if (!(error instanceof Error) || !error.message.includes(hint)) return error;
  const detail = bendOf(local, edges);
  if (detail === null) return error;
  if (!(error instanceof KernelError)) return new ModelingError(`${error.message}: ${detail}`);
  const { operation, detail: failure, status, trace } = error;
  const told = error.hint ? `${error.hint}: ${detail}` : detail;
  return _traced(new KernelError(operation, failure, status, told), trace);
}

function bendOf(local: Sketch, edges: readonly Edge[]): string | null {
  try {
    let tightest = { radius: Infinity, at: edges[0]!.start };
    for (const edge of edges) {
      const [radius, fraction] = edge._minRadius();
      if (radius < tightest.radius) tightest = { radius, at: edge.pointAt(fraction) };
    }
    const { radius, at } = tightest;
    if (radius === Infinity) return null;
    const place = Array.from(at, (coordinate) => _formatG(coordinate, 4)).join(', ');
    return `the path bends with a radius of ${_formatG(radius, 4)} at (${place}) (Edge.minRadius), and the profile reaches ${_formatG(_reachOf(local), 4)} from the path`;
  } catch (error) {
    if (_isCrash(error)) throw _crashOf(error);
    if (error instanceof ModelingError || error instanceof RangeError) return null;
    throw error;
  }
}
