/*
 * Runs a list of test files through one geometry host after another until none are left. For each
 * connection a `RunPart` notes the events, so that when the process fails, the file and test under
 * way can be given a result in its place. A survivable failure adds these to `results` and goes on
 * with the remaining files, while a deadline or a bail ends the run early with a summary. Other
 * failures, and those after an abort, are thrown. The counting by position relies on the host
 * running files in the order given.
 */
import { codeOf, messageOf, Topic } from '@zorlen/core';
import {
  accountFor,
  issuesOfRun,
  summarizeRun,
  timeoutDiagnostic,
  type FileResult,
  type MetrovaDiagnostic,
  type MetrovaRunner,
  type RunEvent,
  type RunEventOf,
  type RunnerTest,
  type RunOptions,
  type RunResult,
} from '@zorlen/metrova';
import type { MainMessagePort } from '@zorlen/rpc';
import { suiteTimes } from '@zorlen/types';
import { createGeometryRunnerClient, type GeometryRunnerClient } from './geometry-runner-client.ts';

/**
 * The client's 'file-complete' and 'run-complete' are not passed on: they tell of one connection,
 * which may have run only part of the files.
 */
const relayed = ['run-start', 'file-start', 'test-start', 'test-complete'] as const;

/** Failures of the geometry host after which the tests behind the one at fault can still run. */
const survivable: ReadonlySet<string | undefined> = new Set([
  'GEOMETRY_HOST_HANGS',
  'GEOMETRY_HOST_EXITED',
]);

/**
 * Runs tests in the geometry host. A test that hangs there, or brings the process down, costs only itself: what was
 * found out before is kept, and the other files run in another process.
 */
export function createGeometrySuiteRunner(
  connect: () => Promise<MainMessagePort>,
): Pick<MetrovaRunner, 'run' | 'on' | 'abort' | 'close'> {
  const events = new Topic<RunEvent>({ name: 'GeometrySuiteRunner.events' });
  let client: GeometryRunnerClient | undefined;
  // Never cleared, so after an abort later runs of this runner fail too.
  let abortReason: string | undefined;

  return {
    async run(options) {
      const results: FileResult[] = [];
      let files = options.files;
      while (files.length > 0) {
        // Fresh for each connection, since the slice below counts only the files this process
        // finished.
        const part = new RunPart();
        client = createGeometryRunnerClient(await connect(), {
          onFileProgress: (event) => part.files.push(fileOf(event)),
        });
        const stops = relayed.map((type) =>
          client!.on(type, (event) => {
            part.note(event as unknown as RunEvent);
            events.emit(event as unknown as RunEvent);
          }),
        );
        try {
          // An abort may come while `connect` is awaited, when there is no new client to tell.
          // Thrown inside the `try`, so that the connection is still closed.
          if (abortReason !== undefined) throw new Error(abortReason);
          const result = (await client.run({ ...options, files })) as RunResult;
          return merged(results, result);
        } catch (error) {
          // After an abort the failure is passed on as it is, and no other process is started.
          if (abortReason !== undefined) throw error;
          const stopped = part.stoppedFile(options, error);
          if (codeOf(error) === 'GEOMETRY_DEADLINE') {
            results.push(...part.files, ...(stopped ? [stopped] : []));
            // `results` covers the files from the start of the list, over all processes. With a, b
            // and c, where a is done and b stopped, `slice(2)` leaves c.
            const notRunFiles = options.files.slice(results.length);
            const ended = endedEarly(results, notRunFiles, 'cancelled');
            return { ...ended, expiredBudget: suiteTimes.deadline };
          }
          if (!survivable.has(codeOf(error))) throw error;
          // With no file to blame there is none to skip, and the same failure could repeat without
          // end.
          if (!stopped) throw error;
          results.push(...part.files, stopped);
          // Drops the finished files and the one that stopped: with one finished of three,
          // `slice(2)` keeps the third.
          files = files.slice(part.files.length + 1);
          const { success, accounting } = stopped.result;
          // A file stopped between tests has `success: false`, but one stopped within a test has
          // `success: true` and shows the failure only in its accounting. Both have to be looked
          // at.
          const hasFailed = !success || (accounting?.failed ?? 0) > 0;
          if (options.bail && hasFailed && files.length > 0) {
            return endedEarly(results, files, 'bailed');
          }
        } finally {
          // Runs before the next turn of the loop too, so the old connection is closed before
          // another is opened.
          for (const stop of stops) stop();
          await client.close();
        }
      }
      return merged(results, undefined);
    },
    on: (type, handler) =>
      events.subscribe((event) => {
        if (event.type === type) handler(event as never);
      }),
    abort(reason) {
      abortReason = reason;
      client?.abort(reason);
    },
    async close() {
      await client?.close();
      events.dispose();
    },
  };
}

/** What a run has found out until its time was over, or until the first failure. */
function endedEarly(
  results: readonly FileResult[],
  notRunFiles: readonly string[],
  reason: 'cancelled' | 'bailed',
): RunResult {
  const ending = { cancelled: reason === 'cancelled', bailed: reason === 'bailed' };
  const issues = issuesOfRun({ ...ending, results });
  return summarizeRun(results, { notRunFiles, ...ending, issues });
}

/** What is known of a run that may end with its process. */
class RunPart {
  /**
   * Filled by the runner from the progress events, not by `note`.
   */
  readonly files: FileResult[] = [];
  #file: string | undefined;
  #tests: RunnerTest[] = [];
  /**
   * The test that has started and not completed; undefined between tests.
   */
  #current: RunEventOf<'test-start'>['test'] | undefined;

  note(event: RunEvent): void {
    if (event.type === 'file-start') {
      this.#file = event.file;
      this.#tests = [];
      this.#current = undefined;
    }
    if (event.type === 'test-start') this.#current = event.test;
    if (event.type === 'test-complete') {
      this.#tests.push(event.test);
      this.#current = undefined;
    }
  }

  /** The file that the process ended with. */
  stoppedFile(
    { testTimeout = suiteTimes.test }: RunOptions,
    error: unknown,
  ): FileResult | undefined {
    const file = this.#file;
    // If the last file to start has already reported its result, the process ended between files
    // and none is at fault.
    if (file === undefined || this.files.some((done) => done.file === file)) return undefined;
    const diagnostic = endingOf(error, testTimeout);
    // No test was under way, as when the file is still loading, so the failure is an issue of the
    // file itself.
    if (!this.#current) {
      return { file, result: { success: false, issues: [diagnostic], tests: this.#tests } };
    }
    // The tests that completed are kept, and the one under way is added last, with the time limit
    // standing in for its unknown duration.
    const tests: RunnerTest[] = [
      ...this.#tests,
      {
        ...this.#current,
        status: 'done',
        assertions: [],
        diagnostics: [diagnostic],
        durationMs: testTimeout,
      },
    ];
    return {
      file,
      result: { success: true, issues: [], tests, accounting: accountFor(tests, tests.length) },
    };
  }
}

function fileOf(event: { readonly type: string }): FileResult {
  const { type: _, ...file } = event;
  return file as unknown as FileResult;
}

function merged(earlier: readonly FileResult[], last: RunResult | undefined): RunResult {
  // Without an earlier process the host's own result is returned untouched; otherwise the issues
  // and the summary are worked out anew over the files of all processes.
  if (last && earlier.length === 0) return last;
  const results = [...earlier, ...(last?.files ?? [])];
  const { notRunFiles = [], cancelled = false, bailed = false } = last?.accounting ?? {};
  const issues = issuesOfRun({ cancelled, bailed, results });
  return summarizeRun(results, { notRunFiles, cancelled, bailed, issues });
}

/** Why a test has no result. The tests after it in its file have none either. */
function endingOf(error: unknown, testTimeout: number): MetrovaDiagnostic {
  const others = 'The tests after it in this file did not run.';
  const timeout = timeoutDiagnostic(testTimeout);
  switch (codeOf(error)) {
    case 'GEOMETRY_HOST_HANGS':
      return { ...timeout, message: `${timeout.message} ${others}` };
    case 'GEOMETRY_DEADLINE':
      // Keeps the other fields of the timeout diagnostic and replaces only its message.
      return { ...timeout, message: `The time for the whole run was over. ${others}` };
    default: {
      const message = `The test brought its process to an end. ${messageOf(error)} ${others}`;
      return { code: 'METROVA_PROCESS_ENDED', severity: 'error', message };
    }
  }
}
