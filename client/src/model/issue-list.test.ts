/*
 * Checks how issues are put in order, freed of repeats and then grouped. Grouping takes the list
 * as `listIssues` leaves it, so the order of the groups follows from the ranks given there.
 */
import type { KernelIssue } from '@zorlen/types';
import { expect, test } from 'vitest';
import { groupAlike, listIssues } from './issue-list.ts';

test('errors stand first, and each problem once', () => {
  const issue = (
    severity: KernelIssue['severity'],
    message: string,
    line: number,
  ): KernelIssue => ({
    code: 'RUNTIME',
    type: 'runtime',
    severity,
    message,
    location: { fileName: 'board.tsx', startLineNumber: line, startColumn: 1 },
  });
  const thin = issue('warning', 'The trace is thin.', 3);
  const thinBelow = issue('warning', 'The trace is thin.', 7);
  const open = issue('error', 'The net is open.', 5);
  expect(listIssues([thin, thinBelow, open, { ...thin, location: { ...thin.location! } }])).toEqual(
    [open, thin, thinBelow],
  );
});

test('what is wrong with a circuit is told once for each kind, advice at the end', () => {
  const issue = (severity: KernelIssue['severity'], message: string, elementType?: string) =>
    ({
      code: 'RUNTIME',
      type: 'runtime',
      severity,
      message,
      ...(elementType !== undefined && { details: { elementType } }),
    }) satisfies KernelIssue;
  const nameless = ['R1', 'R2'].map((part) =>
    issue('warning', `${part} has no name.`, 'source_unnamed_warning'),
  );
  const thin = ['T1', 'T2', 'T3'].map((trace) =>
    issue('warning', `${trace} is thin.`, 'pcb_trace_warning'),
  );
  const others = [issue('warning', 'The font is missing.'), issue('warning', 'The net is old.')];
  const outside = issue('error', 'J1 is outside.', 'pcb_component_error');
  // Issues without an element type stand alone, even with equal severity. Those on names were
  // first among the warnings, but a type of the form "source_…_warning" ranks last.
  expect(groupAlike(listIssues([...nameless, ...thin, ...others, outside]))).toEqual([
    [outside],
    thin,
    ...others.map((other) => [other]),
    nameless,
  ]);
});
