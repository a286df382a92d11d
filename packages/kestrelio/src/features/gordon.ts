import type { CurveId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ext } from '../kernel/module.ts';
import { Shell } from '../bodies/shell.ts';
import { _freed } from '../topology/curves.ts';
import type { Edge } from '../topology/edge.ts';
import '../topology/edge-edits.ts';
import '../topology/meetings.ts';
import { _fmtPoint, _formatG } from '../values/text.ts';
import { _refit } from './refit.ts';

/**
 * The sheet through two families of curves that cross each other: sections, and rails that run across them. The first
 * and the last curve of each family are its borders. `size` is that of the largest curve, and `railMarks` tells where
 * the sections cross each rail, for those who know it.
 */
export function _gordon(
  sections: readonly Edge[],
  rails: readonly Edge[],
  size: number,
  what: string,
  railMarks: readonly (readonly number[])[] | null = null,
): Shell {
  const tolerance = 1e-6 * size;
  const marksOn = (curves: readonly Edge[], others: readonly Edge[]) =>
    curves.map((curve) =>
      others.map((other, at) => {
        if (at === 0) return 0;
        if (at === others.length - 1) return 1;
        return _crossing(curve, other, tolerance, `${what}: a section and a rail`);
      }),
    );
  const alongSections = marksOn(sections, rails);
  const alongRails = railMarks ?? marksOn(rails, sections);
  requireOrder(alongSections, 'rails along a section', what);
  requireOrder(alongRails, 'sections along a rail', what);
  const railsAt = meansOf(alongSections);
  const sectionsAt = meansOf(alongRails);
  return _freed(_refit(sections, alongSections, railsAt, size, what), (across) =>
    _freed(_refit(rails, alongRails, sectionsAt, size, what), (along: readonly CurveId[]) =>
      Shell._wrap(
        kernelCall(
          what,
          () => ext.gordon(across, sectionsAt, along, railsAt),
          'every section must cross every rail once, and the sections and rails must run in order',
        ),
      ),
    ),
  );
}

/** The fraction of an edge's length at which another one crosses it. `prefix` begins the message where none does. */
export function _crossing(edge: Edge, other: Edge, tolerance: number, prefix: string): number {
  const hits = edge._hits(other, tolerance, prefix);
  const [hit, second] = hits;
  if (hit && !second) return hit[0];
  if (hit) {
    const points = hits.map(([, point]) => _fmtPoint(point)).join(' and ');
    throw new RangeError(
      `${prefix} cross ${hits.length} times, at ${points}; they must cross once`,
    );
  }
  const gap = Math.min(
    ...Array.from({ length: 65 }, (_, at) => edge.distanceTo(other.pointAt(at / 64))),
  );
  throw new RangeError(`${prefix} do not meet: they lie ${_formatG(gap, 3)} apart`);
}

/** The stretch of an edge between two fractions of its length, turned round where the second one comes first. */
export function _stretch(edge: Edge, start: number, end: number): Edge {
  const [along, from, to] =
    start > end ? [edge.reversed(), 1 - start, 1 - end] : [edge, start, end];
  return from <= 1e-12 && to >= 0.999999999999 ? along : along.trim(from, to);
}

function requireOrder(marks: readonly (readonly number[])[], name: string, what: string): void {
  const rises = (row: readonly number[]) =>
    row.every((mark, at) => at === 0 || mark > row[at - 1]!);
  if (marks.every(rises)) return;
  throw new RangeError(
    `${what}: the ${name} must follow each other in the same order on every one`,
  );
}

/** The mean of what stands at each place in the lists. */
const meansOf = (marks: readonly (readonly number[])[]): number[] =>
  marks[0]!.map((_, at) => marks.reduce((sum, row) => sum + row[at]!, 0) / marks.length);
