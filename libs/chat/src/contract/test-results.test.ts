/*
 * Feeds small hand-made run records to the counting, summarizing and model-listing functions and
 * compares the results with literal values. The records leave out most fields, so the tests also
 * fix what a missing field counts as.
 */
import { expect, test } from 'vitest';
import {
  countsOf,
  formatTestModelCounts,
  summarizeTestModelOutput,
  testModelLoadedModels,
} from './test-results.ts';

test('counts by what a run has told of itself', () => {
  const statuses = ['failed', 'failed', 'inconclusive', 'not-run'];
  // There is no `tests` list here, so the failed count is the rest of the total: 10 - (6 + 1 + 1)
  // = 2.
  const output = { total: 10, passed: 6, failures: statuses.map((status) => ({ status })) };
  expect(formatTestModelCounts(countsOf(output))).toBe(
    '6 passed, 2 failed, 1 inconclusive, 1 not run',
  );
  // Once `accounting` is there, the rows and the outer total of 10 no longer matter.
  expect(countsOf({ ...output, accounting: { passed: 3, selected: 4 } }).total).toBe(4);
  expect(countsOf({}).total).toBe(0);
});

test('tells what has failed from what is not decided', () => {
  const failures = [
    { id: ' a ', category: 'geometry' },
    { id: 'b', category: 'timeout' },
  ];
  const output = {
    runStatus: 'failed',
    accounting: { passed: 1, failed: 1, selected: 3 },
    failures,
  };
  expect(summarizeTestModelOutput(output)).toMatchObject({
    line: 'Some requirements are not met: 1 passed, 1 failed. Failed: a. Undecided: b (timeout).',
    decided: false,
    failedIds: ['a'],
  });
  // A run that passed still isn't decided when its timeout carries a budget.
  const late = {
    runStatus: 'passed',
    accounting: { passed: 1, selected: 1 },
    timeout: { budget: 5 },
  };
  expect(summarizeTestModelOutput(late)).toMatchObject({
    decided: false,
    line: expect.stringMatching(/5 ms expired\.$/),
  });
});

test('names each model that was loaded once', () => {
  const load = (evidence: object, status = 'complete') => ({ status, evidence });
  // The first two loads come to the same path, 'models/part.kcl', so it is listed once. The entry
  // wins over 'x' in the third.
  const loads = [
    load({ rootDir: './models/', sourcePath: './part.kcl' }),
    load({ sourcePath: 'models/part.kcl' }),
    load({ sourceRevision: { entry: './box.ts' }, sourcePath: 'x' }),
    load({ sourcePath: 'failed.ts' }, 'failed'),
    null,
  ];
  expect(testModelLoadedModels({ lineage: [{ lineage: { loads } }, {}] })).toEqual([
    'models/part.kcl',
    'box.ts',
  ]);
});
