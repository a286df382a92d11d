/*
 * Converts one raw issue that names its place and one that doesn't, then hands both to a subclass
 * of the build error.
 */
import { expect, test } from 'vitest';
import { convertRawIssuesToKernelIssues, KernelBuildError } from './kernel-issues.ts';

test('raw issues become issues of the run, at the start of the entry unless they say where', () => {
  const location = { fileName: 'lid.ts', startLineNumber: 3, startColumn: 2 };
  const issues = convertRawIssuesToKernelIssues(
    [
      { message: 'a', code: 'BUNDLER_FAILED', type: 'compilation', severity: 'fatal', location },
      { message: 'b', code: 'package-not-locked', severity: 'warning', stack: 'at b' },
    ],
    'main.ts',
  );
  // Only "warning" survives as a severity, so "fatal" becomes "error". A code outside the known
  // list, such as "package-not-locked", becomes RUNTIME.
  expect(issues).toEqual([
    { message: 'a', code: 'BUNDLER_FAILED', type: 'runtime', severity: 'error', location },
    {
      message: 'b',
      code: 'RUNTIME',
      type: 'runtime',
      severity: 'warning',
      stack: 'at b',
      location: { fileName: 'main.ts', startLineNumber: 1, startColumn: 1 },
    },
  ]);
  class LatticeBuildError extends KernelBuildError {}
  // The name comes from `new.target`, so a subclass needs no constructor.
  expect(new LatticeBuildError(issues)).toMatchObject({ name: 'LatticeBuildError', issues });
});
