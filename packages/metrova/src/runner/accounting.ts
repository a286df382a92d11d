/*
 * Turns the outcomes of tests into counts, first for one file and then for a whole run. The
 * outcome that outcomeOf gives a test decides where it is counted, and the run adds up the counts
 * of its files. A file that could not be loaded has no counts, so it enters the result as a
 * failure of its own.
 */
import { outcomeOf } from '../engine/outcome.ts';
import type {
  FileResult,
  MetrovaDiagnostic,
  ModuleAccounting,
  RunnerTest,
  RunResult,
} from '../results.ts';

/** `discovered` counts also the tests that a name pattern has left out. */
export function accountFor(tests: readonly RunnerTest[], discovered: number): ModuleAccounting {
  const outcomes = tests.map(outcomeOf);
  const count = (outcome: string) => outcomes.filter((one) => one === outcome).length;
  // Tests that were skipped or not reached are selected but not completed: 6 tests with 1 skipped
  // give 5 completed.
  const [skipped, notRun] = [count('skipped'), count('not-run')];
  return {
    discovered,
    selected: tests.length,
    completed: tests.length - skipped - notRun,
    passed: count('passed'),
    failed: count('failed'),
    unsupported: count('unsupported'),
    inconclusive: count('inconclusive'),
    skipped,
    notRun,
  };
}

export interface RunEnding {
  readonly notRunFiles: readonly string[];
  readonly cancelled: boolean;
  readonly bailed: boolean;
  readonly issues: readonly MetrovaDiagnostic[];
}

/** The result of a run from those of its files. */
export function summarizeRun(files: readonly FileResult[], ending: RunEnding): RunResult {
  const modules = files.map(({ result }) => result);
  const sum = (key: keyof ModuleAccounting) =>
    modules.reduce((total, { accounting }) => total + (accounting?.[key] ?? 0), 0);
  const failedModules = modules.filter(({ success }) => !success).length;
  const { notRunFiles, cancelled, bailed, issues } = ending;
  // One file with 2 failed tests and another that can't be loaded give 3 here, while
  // accounting.failed below stays at 2. Unsupported and inconclusive tests don't add to it, so
  // they leave success as it is.
  const failed = sum('failed') + failedModules;
  return {
    success: failed === 0 && !cancelled,
    passed: sum('passed'),
    failed,
    selectedTests: sum('selected'),
    files,
    lineageStatus: failedModules === 0 && notRunFiles.length === 0 ? 'complete' : 'partial',
    accounting: {
      discovered: sum('discovered'),
      selected: sum('selected'),
      completed: sum('completed'),
      passed: sum('passed'),
      failed: sum('failed'),
      unsupported: sum('unsupported'),
      inconclusive: sum('inconclusive'),
      skipped: sum('skipped'),
      notRun: sum('notRun'),
      discoveryComplete: failedModules === 0 && notRunFiles.length === 0,
      cancelled,
      bailed,
      notRunFiles: [...notRunFiles],
    },
    issues,
  };
}
