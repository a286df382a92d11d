/*
 * Turns the raw result of a run into the output that an agent reads. Each file's result is
 * projected on its own, then the tests, failures, lineage and source revisions are joined across
 * files, and issues of the run as a whole become further failure rows. The status is worked out
 * from the raw result and the projected tests together, so a test that the projection marks as
 * failed counts even if the result's own number of failures is zero.
 */
import type { RunAccounting, RunResult } from '@zorlen/metrova';
import {
  projectMetrovaFile,
  type FileProjection,
  type KernelEvidences,
  type TestEntry,
} from './project-file.ts';
import { issueRow, type RequirementRow } from './rows.ts';

export type RunStatus = 'passed' | 'failed' | 'inconclusive' | 'unsupported' | 'not-run';

/** What a run of the project's tests found out, as the agent reads it. What isn't met comes first. */
export interface TestModelOutput {
  readonly runStatus: RunStatus;
  readonly passed: number;
  readonly total: number;
  readonly failures: readonly RequirementRow[];
  readonly omittedFailures?: number;
  readonly tests?: readonly TestEntry[];
  readonly accounting?: RunAccounting;
  readonly lineage?: readonly NonNullable<FileProjection['lineage']>[];
  readonly sourceRevisions: FileProjection['sourceRevisions'];
  /** The time for the whole run was over. */
  readonly timeout?: { readonly budget: number };
}

const MAX_FAILURES = 50; // rows; nobody mends more at once

export function projectMetrovaRun(result: RunResult, kernels?: KernelEvidences): TestModelOutput {
  const files = result.files.map((file) => projectMetrovaFile(file, kernels));
  const tests = files.flatMap((file) => file.tests);
  // Rows of files stand before issues of the run, so the cut below drops run issues first. A run
  // issue names no file, so it is pinned to the first file that didn't run, else to the first file
  // with a result.
  const failures = [
    ...files.flatMap((file) => file.failures),
    ...result.issues.map((issue) =>
      issueRow(issue, result.accounting.notRunFiles[0] ?? result.files[0]?.file ?? ''),
    ),
  ];
  // Zero or less while all rows fit, and then the field is left out; 53 rows give 3.
  const omitted = failures.length - MAX_FAILURES;
  return {
    runStatus: runStatus(result, tests),
    passed: result.passed,
    total: result.selectedTests,
    failures: failures.slice(0, MAX_FAILURES),
    ...(omitted > 0 && { omittedFailures: omitted }),
    tests,
    accounting: result.accounting,
    lineage: files.flatMap((file) => file.lineage ?? []),
    ...(result.expiredBudget !== undefined && { timeout: { budget: result.expiredBudget } }),
    sourceRevisions: distinct(files.flatMap((file) => file.sourceRevisions)),
  };
}

export function runStatus(
  { success, failed, selectedTests, lineageStatus, accounting }: RunResult,
  tests: readonly Pick<TestEntry, 'status'>[],
): RunStatus {
  const has = (status: TestEntry['status']) => tests.some((test) => test.status === status);
  const { cancelled, discoveryComplete, completed, selected, notRunFiles, bailed } = accounting;
  // The order of these checks is the order of precedence: one failed test outweighs a cancelled
  // run, and an inconclusive test outweighs an unsupported one.
  if (failed > 0 || has('failed')) return 'failed';
  if (has('inconclusive') || cancelled) return 'inconclusive';
  if (has('unsupported')) return 'unsupported';
  const skipped = tests.filter(({ status }) => status === 'skipped').length;
  if (selectedTests === 0 || (tests.length > 0 && skipped === tests.length)) return 'not-run';
  // Skipped tests aren't among the completed ones, so 3 completed and 2 skipped account for 5
  // selected.
  const isComplete =
    success &&
    lineageStatus === 'complete' &&
    discoveryComplete &&
    completed + skipped === selected &&
    notRunFiles.length === 0 &&
    !bailed;
  return isComplete ? 'passed' : 'inconclusive';
}

/** Several tests load the same model. */
function distinct<Value>(values: readonly Value[]): Value[] {
  // Equality goes by JSON text, so objects whose keys stand in another order stay apart.
  return Array.from(new Map(values.map((value) => [JSON.stringify(value), value])).values());
}
