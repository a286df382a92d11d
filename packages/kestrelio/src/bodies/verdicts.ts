import { KernelError } from '../kernel/errors.ts';
import { ext, k } from '../kernel/module.ts';
import type { Part } from './part.ts';
import type { BoundBox } from '../values/box.ts';
import { _formatE, _formatG } from '../values/text.ts';
import type { _Body } from '../topology/body.ts';

/** What a failure says where the kernel itself broke down: nothing about the sizes that it was given. */
export function _crashNote(error: unknown, operation: string): string | null {
  if (!(error instanceof KernelError)) return null;
  const crash = error.detail.indexOf('the kernel crashed');
  if (crash >= 0) {
    const reason = /\((.*)\)/s.exec(error.detail.slice(crash))?.[1];
    return `the kernel crashed in the ${operation}${reason ? ` (${reason})` : ''}`;
  }
  if (error.status !== 'SM_ERR_NULL_POINTER') return null;
  return `the kernel failed inside the ${operation} (it met a null pointer of its own)`;
}

/** Refuses to measure a body on whose face the integration gave up, where the face's rim is to blame. */
export function _unmeasurable(body: _Body, face: number, what = 'mass properties'): void {
  const [problem] = ext.seam_problems(body._brep, [face]);
  if (!problem) return;
  const words = `face ${face} of the body crosses the seam of its surface (along ${problem.crossed}), so its area and volume cannot be integrated: the body is broken (isValid() is false); rebuild the step that made it, or heal() it`;
  throw new KernelError(what, words, null, words);
}

/** The share of the volume by which the faces of hollowed and grown parts may fail to meet. */
const OFFSET_GAPS = 1e-3;

/**
 * What is wrong with a part that was hollowed or whose faces were moved, in words that begin with "a body", or null. It
 * must fit into the box, and its volume must be `smaller` than before, or larger, or with null another one. `wider` gives
 * a wider margin around the box, where the first one is too narrow.
 */
export function _offsetProblem(
  result: Part,
  box: BoundBox,
  tolerance: number,
  before: number,
  smaller: boolean | null,
  wider?: (() => number) | null,
): string | null {
  const problem = result._solidProblem();
  if (problem !== null) return `a body that is ${problem}`;
  if (_reachesOut(result, box, tolerance) && !(wider && !_reachesOut(result, box, wider()))) {
    return 'a body that reaches out of the box it must fit in';
  }
  const { volume: after, gaps } = result._props(1e-4);
  if (!(gaps < OFFSET_GAPS)) {
    return `a body whose faces do not meet, so that its volume is uncertain by ${_formatE(gaps, 1)} of its value`;
  }
  const slack = 1e-9 * Math.abs(before);
  const change = `(${_formatG(before, 10)} -> ${_formatG(after, 10)})`;
  if (smaller === true && !(after < before - slack)) {
    return `a body whose volume did not go down ${change}`;
  }
  if (smaller === false && !(after > before + slack)) {
    return `a body whose volume did not go up ${change}`;
  }
  if (smaller === null && !(Math.abs(after - before) > slack)) {
    return `a body of the part's own volume (${_formatG(after, 10)})`;
  }
  return null;
}

/**
 * Whether a body sticks out of a box by more than the margin. A point that is near enough to a vertex or an edge counts
 * as on its faces, so these may stick out by their tolerance.
 */
export function _reachesOut(result: _Body, box: BoundBox, margin: number): boolean {
  const { min, max } = box;
  const [low, high] = [min.toArray(), max.toArray()];
  const sticksOut = (around: readonly number[], by: number) =>
    [0, 1, 2].some(
      (axis) => around[axis]! < low[axis]! - by || around[axis + 3]! > high[axis]! + by,
    );
  if (!sticksOut(k.brep_bounding_box(result._brep, true), margin)) return false;
  const cap = 1e-4 * Math.max(box.diagonal, 1);
  return k.brep_faces(result._brep).some((face) => {
    const around = k.face_bounding_box(face, true);
    if (!sticksOut(around, margin)) return false;
    const tolerance = Math.max(
      0,
      ...k.face_edges(face).map((edge) => ext.edge_tolerance(edge)),
      ...k.face_vertices(face).map((vertex) => ext.vertex_tolerance(vertex)),
    );
    return sticksOut(around, margin + Math.min(tolerance, cap));
  });
}
