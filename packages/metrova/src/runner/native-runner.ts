/*
 * Runs test files one after the other in this process and reports their progress as events. Each
 * run gets its own evidence store and abort signal, passes them to runFile for each file, and sums
 * the results up at the end. An aborted run still resolves with the files it has finished, while
 * other errors reject it. The runner takes one run at a time, and closing it also disposes the vm
 * and the exporter.
 */
import { Topic } from '@zorlen/core';
import type { ModuleVm } from '@zorlen/module-vm';
import { suiteTimes } from '@zorlen/types';
import { metrovaCodes } from '../codes.ts';
import { EvidenceStore, type CarriedEvidence } from '../engine/evidence-store.ts';
import type { MetrovaExporter } from '../engine/exporter.ts';
import { engineLimits, type EngineLimits } from '../engine/limits.ts';
import type {
  FileResult,
  MetrovaDiagnostic,
  MetrovaRunner,
  RunEvent,
  RunOptions,
  RunResult,
} from '../results.ts';
import { summarizeRun } from './accounting.ts';
import { runFile } from './run-file.ts';

export interface NativeRunnerOptions {
  /** Runs the test files. */
  readonly vm: ModuleVm;
  readonly exporter: MetrovaExporter;
  /** Lives longer than the runner. */
  readonly carried: CarriedEvidence;
  readonly limits?: EngineLimits;
}

/** Runs tests in this process: whatever they do, they do here. */
export function createNativeMetrovaRunner(options: NativeRunnerOptions): MetrovaRunner {
  const { vm, exporter, carried, limits = engineLimits } = options;
  const events = new Topic<RunEvent>({ name: 'MetrovaRunner.events' });
  // Set while a run is under way; it serves both as the lock against a second run and as the
  // handle for abort and close.
  let running: AbortController | undefined;

  async function run(request: RunOptions, signal: AbortSignal): Promise<RunResult> {
    const { files, testTimeout = suiteTimes.test, bail = false } = request;
    // A request may lower the limit or raise it, but not above the maximum.
    const workUnitLimit = Math.min(
      request.workUnitLimit ?? limits.workUnitLimit,
      limits.maxWorkUnitLimit,
    );
    const isSelected = selectionBy(request.testNamePattern);
    // The store ends with the run, while the carried evidence handed to it can serve the next one.
    const store = new EvidenceStore(exporter, carried, limits);
    const results: FileResult[] = [];
    let bailed = false;
    events.emit({ type: 'run-start', files });
    try {
      for (const file of files) {
        if (signal.aborted || bailed) break;
        events.emit({ type: 'file-start', file });
        const start = performance.now();
        const result = await runFile(file, {
          vm,
          store,
          limits,
          timeout: testTimeout,
          workUnitLimit,
          isSelected,
          bail,
          signal,
          onTestStart: (test) => events.emit({ type: 'test-start', file, test }),
          onTestComplete: (test) => events.emit({ type: 'test-complete', file, test }),
        });
        const completed = { file, result, durationMs: Math.round(performance.now() - start) };
        results.push(completed);
        events.emit({ type: 'file-complete', ...completed });
        // A file that can't be loaded bails as well as a failed test. Inconclusive and unsupported
        // tests let the run go on.
        bailed = bail && (!result.success || (result.accounting?.failed ?? 0) > 0);
      }
    } catch (error) {
      // After an abort, an error is taken as its consequence, and the run answers with what it
      // has. Otherwise it goes to the caller, without a run-complete event.
      if (!signal.aborted) throw error;
    } finally {
      store.close();
    }
    // Files run in order and add one result each, so the rest starts at this index. If the third
    // of five is interrupted by an error, there are 2 results and the last three files count as
    // not run.
    const notRunFiles = files.slice(results.length);
    const cancelled = signal.aborted;
    // A failure in the last file stops nothing, so it is no bail.
    const isBailed = bailed && notRunFiles.length > 0;
    const issues = issuesOfRun({ cancelled, bailed: isBailed, results });
    const result = summarizeRun(results, { notRunFiles, cancelled, bailed: isBailed, issues });
    events.emit({ type: 'run-complete', result });
    return result;
  }

  return {
    async run(request) {
      if (running) throw new Error('The Metrova runner is running already.');
      running = new AbortController();
      try {
        return await run(request, running.signal);
      } finally {
        // Also after a failed run, or the runner would refuse every later one.
        running = undefined;
      }
    },
    on: (type, handler) =>
      events.subscribe((event) => {
        if (event.type === type) handler(event as never);
      }),
    abort: (reason) => running?.abort(new Error(reason)),
    async close() {
      running?.abort(new Error('The Metrova runner was closed.'));
      events.dispose();
      vm.dispose();
      await exporter.close();
    },
  };
}

interface Ending {
  readonly cancelled: boolean;
  readonly bailed: boolean;
  readonly results: readonly FileResult[];
}

/**
 * Gives at most one issue. A stopped run comes before a bail, and both before an empty selection,
 * since they may be why no test was run.
 */
export function issuesOfRun({ cancelled, bailed, results }: Ending): MetrovaDiagnostic[] {
  const issue = (code: string, message: string) => [{ code, severity: 'error', message } as const];
  if (cancelled) return issue(metrovaCodes.runnerAborted, 'The run was stopped before its end.');
  if (bailed)
    return issue(
      metrovaCodes.runnerBailed,
      'The run stopped at the first failure, as its configuration asks for.',
    );
  // Also true without results, so a run of no files says that no test was selected. A file that
  // failed to load is not empty in this sense.
  const isEmpty = results.every(({ result }) => result.success && result.tests.length === 0);
  return isEmpty ? issue(metrovaCodes.noTests, 'No test was selected.') : [];
}

/** Selects tests by their names and those of the groups around them. */
function selectionBy(pattern: string | RegExp | undefined) {
  if (pattern === undefined) return () => true;
  const expression =
    typeof pattern === 'string'
      ? new RegExp(pattern)
      : new RegExp(pattern.source, pattern.flags.replace(/[gy]/g, ''));
  // The flags g and y are removed above because they make test() start where the last match ended,
  // which would miss names. A test "length" in the groups "bolts" and "M5" is matched as "bolts >
  // M5 > length".
  return ({ suite, name }: { readonly suite: readonly string[]; readonly name: string }) =>
    expression.test([...suite, name].join(' > '));
}
