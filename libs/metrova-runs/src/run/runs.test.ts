/*
 * Checks the way from raw results to what an agent reads: categories, limits, suggestions,
 * projected files and claims, kernel lookup, and defaults from a configuration. Small helpers
 * build diagnostics, assertions, tests and file results, and the engine's own summarizeRun joins
 * them into the results that get projected. Runners and file systems are stubs, so no test file is
 * executed and no model is built.
 */
import type { FileResult, MetrovaDiagnostic, RunnerAssertion, RunnerTest } from '@zorlen/metrova';
import { summarizeRun } from '@zorlen/metrova';
import { expect, test, vi } from 'vitest';
import { failureCategory } from '../categories/failure-category.ts';
import { budgetSuggestion, capacitySuggestion } from '../categories/suggestions.ts';
import { typedLimit } from '../categories/typed-limit.ts';
import { projectMetrovaRun } from '../projection/project-run.ts';
import { createMetrovaConfigSession, testModelConfigSchema } from './config-session.ts';
import { runMetrovaTests, withConfigDefaults } from './run-metrova-tests.ts';

/**
 * The spread comes last, so a test can replace any of the default fields.
 */
const diagnostic = (code: string, more: Partial<MetrovaDiagnostic> = {}): MetrovaDiagnostic => ({
  code,
  severity: 'error',
  message: `${code}.`,
  ...more,
});

/**
 * The cast allows a report with only a few of its fields. The same diagnostics stand on the
 * assertion and in its report, and load-1 is the id that resultOf gives to its first load.
 */
function assertionOf(status: string, ...diagnostics: MetrovaDiagnostic[]): RunnerAssertion {
  const report = { status, claim: { capability: 'toBeClosed' }, diagnostics } as never;
  return { kind: 'toBeClosed', passed: status === 'passed', report, diagnostics, loadId: 'load-1' };
}

const testOf = (
  assertions: RunnerAssertion[],
  diagnostics: MetrovaDiagnostic[] = [],
): RunnerTest => ({
  name: 'holds',
  suite: ['box'],
  ordinal: 3,
  status: 'done',
  assertions,
  diagnostics,
  durationMs: 1,
});

// Each row pairs the expected category with a test that must get it. Two rows check precedence:
// the timeout carries a mesh code in its details that would mean accuracy as a diagnostic of its
// own, and the failed assertion beside TEST_FAILED has no diagnostic, so it must not count as
// geometry.
test.each<[string, RunnerTest]>([
  ['geometry', testOf([assertionOf('failed', diagnostic('METROVA_CLAIM_FAILED'))])],
  [
    'timeout',
    testOf(
      [],
      [diagnostic('METROVA_TEST_TIMEOUT', { details: { codes: ['METROVA_MESH_TOO_COARSE'] } })],
    ),
  ],
  ['infrastructure', testOf([assertionOf('failed')], [diagnostic('TEST_FAILED')])],
  [
    'invalid-expectation',
    testOf([assertionOf('invalid', diagnostic('METROVA_EXPECTATION_INVALID'))]),
  ],
  ['accuracy', testOf([assertionOf('inconclusive', diagnostic('METROVA_MESH_TOO_COARSE'))])],
  ['model-load', testOf([], [diagnostic('METROVA_MODEL_FAILED')])],
  ['resource-limit', testOf([], [diagnostic('METROVA_ADMISSION_LIMIT')])],
  ['unsupported-evidence', testOf([], [diagnostic('METROVA_MODEL_REGION_UNSUPPORTED')])],
])('only geometry is blamed on the model: %s', (category, one) => {
  // Diagnostics of the test itself come first, then those of its assertions in order.
  const diagnostics = [
    ...one.diagnostics,
    ...one.assertions.flatMap((claim) => claim.diagnostics ?? []),
  ];
  expect(failureCategory(one, diagnostics)).toBe(category);
});

test('a limit says whether raising it can help', () => {
  const limitOf = (details: object) =>
    typedLimit('work-budget', {
      diagnostic: { message: '', details } as never,
      operation: 'toBeClosed',
    });
  // The limit of 1000 is below the maximum of 5000, so a retry can help, and the value proposed is
  // the maximum itself.
  const open = limitOf({ limit: 1000, maximumLimit: 5000, used: 800 });
  expect(open).toMatchObject({ retry: { parameter: 'workUnitLimit', value: 5000 } });
  expect(budgetSuggestion(open)).toContain('Raise workUnitLimit to 5000');
  // The limit already equals the maximum, so the advice must not ask for a higher one.
  const shut = limitOf({ limit: 5000, maximumLimit: 5000 });
  expect(budgetSuggestion(shut)).toContain('needs more work units than this host allows');
  // Without a maximum nobody can tell whether raising helps, so there is no typed limit.
  expect(limitOf({ limit: 5000 })).toBeUndefined();
  // The advice must still read well when there is no typed limit to draw on.
  expect(capacitySuggestion('resource-limit', undefined)).toMatch(
    /^Not decided: the admission limit/,
  );
});

/**
 * A run that ended undisturbed, so that what the tests see comes from the file results alone.
 */
const ending = { notRunFiles: [], cancelled: false, bailed: false, issues: [] };

/**
 * Ids count from 1: ['box.js', 'lid.js'] become load-1 and load-2.
 */
function resultOf(tests: RunnerTest[], loads: string[] = []): FileResult {
  const lineage = {
    loads: loads.map((sourcePath, index) => ({
      loadId: `load-${index + 1}`,
      status: 'complete' as const,
      evidence: { sourcePath },
    })),
  };
  return { file: 'a.ts', result: { success: true, issues: [], tests, lineage } };
}

test('a file that can’t be read is a failure of its own', () => {
  const issues = [{ code: 'METROVA_MODULE_FAILED', message: 'a.ts:1: Unexpected "}"' }];
  const result = { success: false, issues, tests: [] };
  const output = projectMetrovaRun(summarizeRun([{ file: 'a.ts', result }], ending));
  expect(output).toMatchObject({
    runStatus: 'failed',
    failures: [{ id: 'a.ts:bundle', reason: issues[0]!.message, targetFile: 'a.ts' }],
  });
  // The module's fault isn't a timeout, and moduleRow sets a category for timeouts only.
  expect(output.failures[0]).not.toHaveProperty('category');
});

test('a region that can’t be had is no reason to mend the model', () => {
  const suggestion = 'Load the whole model.';
  const refused = testOf([], [diagnostic('METROVA_MODEL_REGION_UNSUPPORTED', { suggestion })]);
  const output = projectMetrovaRun(summarizeRun([resultOf([refused])], ending));
  // The suggestion that the diagnostic brings along must reach the agent unchanged.
  expect(output.failures[0]).toMatchObject({ category: 'unsupported-evidence', suggestion });
});

test('a claim with limits tells what was measured, also when it holds', () => {
  const claimOf = (expected: object, result: number) => {
    const { report, ...assertion } = assertionOf('passed');
    return { ...assertion, report: { ...report!, claim: { capability: '', expected }, result } };
  };
  // Both claims hold, but only the first sets a limit. Two claims go in and one report must come
  // out, with the measured 14674.6 in it.
  const claims = [claimOf({ atMost: 16_000 }, 14_674.6), claimOf({ count: 1 }, 1)] as never;
  const output = projectMetrovaRun(summarizeRun([resultOf([testOf(claims)])], ending));
  expect(output.tests![0]!.reports).toMatchObject([{ result: 14_674.6 }]);
  expect(output.tests![0]!.reports).toHaveLength(1);
});

test('an unsupported claim names the kernels that can’t answer it', async () => {
  const unsupported = assertionOf('unsupported', diagnostic('METROVA_EVIDENCE_UNSUPPORTED'));
  const runner = {
    run: async () =>
      summarizeRun([resultOf([testOf([unsupported])], ['box.js', 'lid.js'])], ending),
  };
  const kernelEvidence = vi.fn(async () => ({ kernelId: 'jscad', directBrepStep: false }));
  const discovery = {
    readdir: async () => ['a.metrova.ts'],
    stat: async () => ({ kind: 'file' }) as const,
  };
  const shared = { discovery, projectPath: '', kernelEvidence };
  const output = await runMetrovaTests({ args: {}, runner, ...shared });
  expect(output.runStatus).toBe('unsupported');
  expect(output.failures[0]!.suggestion).toContain("and kernel 'jscad' has no direct STEP/BRep");
  // Both sources are asked for, once each, although the claim names only load-1, because
  // evidenceKernels takes all loads of a refused file.
  expect(kernelEvidence.mock.calls).toEqual([['box.js'], ['lid.js']]);

  const passing = {
    run: async () => summarizeRun([resultOf([testOf([assertionOf('passed')])])], ending),
  };
  // Forgets the two calls of the first run, which would otherwise break the last check.
  kernelEvidence.mockClear();
  await runMetrovaTests({ args: {}, runner: passing, ...shared });
  expect(kernelEvidence).not.toHaveBeenCalled();
});

test('without any test the run has failed, and says what to do', async () => {
  const run = vi.fn();
  const discovery = {
    // This name lacks the .metrova part, so discovery finds no file of tests and the runner must
    // stay untouched.
    readdir: async () => ['plate.ts'],
    stat: async () => ({ kind: 'file' }) as const,
  };
  const output = await runMetrovaTests({ args: {}, runner: { run }, discovery, projectPath: '' });
  expect(output).toMatchObject({
    runStatus: 'failed',
    total: 0,
    failures: [{ id: 'METROVA_NO_TESTS_SELECTED' }],
  });
  expect(run).not.toHaveBeenCalled();
});

test('a configuration gives what a call leaves open, and its fault is told once', () => {
  const defaults = { include: ['x/*'], testTimeout: 5, bail: true };
  // The empty include gives way to the default, the caller's timeout of 9 wins over 5, and bail
  // comes from the defaults.
  expect(withConfigDefaults({ include: [], testTimeout: 9 }, defaults)).toEqual({
    include: ['x/*'],
    testTimeout: 9,
    bail: true,
  });
  // Without defaults, bail is still present, as false.
  expect(withConfigDefaults({ include: ['y'] })).toEqual({ include: ['y'], bail: false });

  const apply = createMetrovaConfigSession();
  const fault = {
    status: 'not-applied',
    configPath: 'c',
    reason: 'invalid',
    message: 'm',
  } as const;
  const { report } = apply(fault);
  expect(testModelConfigSchema.parse(report)).toEqual(report);
  // The schema's objects are strict, so a single unknown key makes the report invalid.
  expect(testModelConfigSchema.safeParse({ ...report, more: 1 }).success).toBe(false);
  expect(apply(fault)).toEqual({});
  // An absent configuration clears what the session remembers, so the same fault is told in full
  // again on the next line.
  apply({ status: 'absent' });
  expect(apply(fault)).toEqual({ report });
});
