import type { KernelIssue } from '@zorlen/types';
import { expect, test } from 'vitest';
import { listIssues } from './issue-list.ts';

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
