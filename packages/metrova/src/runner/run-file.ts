/*
 * Loads one test file, which declares its tests into a collector, and then runs those that were
 * selected, in the order of their declaration. Loading has its own time limit, and its problems
 * come back as issues of the file rather than as errors. The tests share one scope, which gathers
 * the models they load for the lineage of the result. When the run is aborted or bails, the tests
 * that remain are listed as not run.
 */
import { after, onAbort } from '@zorlen/core';
import type { ModuleVm } from '@zorlen/module-vm';
import { registerKernelModule } from '@zorlen/runtime/kernel-services';
import { suiteTimes, type KernelIssue } from '@zorlen/types';
import { nothingTested, TestCollector, type DeclaredTest } from '../authoring/library.ts';
import { metrovaCodes } from '../codes.ts';
import type { EvidenceStore } from '../engine/evidence-store.ts';
import type { EngineLimits } from '../engine/limits.ts';
import { outcomeOf } from '../engine/outcome.ts';
import {
  runLineageSchema,
  type LoadLineage,
  type ModuleResult,
  type RunnerTest,
} from '../results.ts';
import { accountFor } from './accounting.ts';
import { diagnosticsOf, runTest, type FileScope } from './run-test.ts';

export interface FileRun {
  readonly vm: ModuleVm;
  readonly store: EvidenceStore;
  readonly limits: EngineLimits;
  readonly timeout: number;
  readonly workUnitLimit: number;
  readonly isSelected: (test: Pick<DeclaredTest, 'name' | 'suite'>) => boolean;
  readonly bail: boolean;
  readonly signal: AbortSignal;
  readonly onTestStart: (test: Pick<RunnerTest, 'name' | 'suite' | 'ordinal'>) => void;
  readonly onTestComplete: (test: RunnerTest) => void;
}

/** Runs the tests of one file, one after the other. */
export async function runFile(file: string, run: FileRun): Promise<ModuleResult> {
  const { signal, timeout } = run;
  const module = await loadTestModule(file, run);
  if ('issues' in module) return { success: false, issues: module.issues, tests: [] };

  const { collector, sourceMap, entryUrl } = module;
  const loads: LoadLineage[] = [];
  // One scope for the whole file: runTest gets the same loads array that goes into the lineage
  // below.
  const scope: FileScope = {
    ...run,
    timeout,
    collector,
    sourceMap,
    entryUrl,
    loads,
    subjects: new WeakMap(),
  };
  const tests: RunnerTest[] = [];
  let isStopped = false;
  // The ordinal counts the declared tests, including those not selected, so a name pattern doesn't
  // change it. If only the third test is selected, it still has ordinal 2.
  for (const [ordinal, declared] of collector.tests.entries()) {
    if (!run.isSelected(declared)) continue;
    const { name, suite, isSkipped } = declared;
    const unrun = { name, suite, ordinal, assertions: [], diagnostics: [], durationMs: 0 };
    // These tests get no events. A test marked as skipped stays so even after the run has stopped.
    if (isSkipped || isStopped) {
      tests.push({ ...unrun, status: isSkipped ? 'skipped' : 'not-run' });
      continue;
    }
    run.onTestStart({ name, suite, ordinal });
    try {
      const test = await runTest(declared, ordinal, scope);
      tests.push(test);
      run.onTestComplete(test);
      isStopped = run.bail && outcomeOf(test) === 'failed';
    } catch (error) {
      // An error from runTest ends the file unless the run was aborted. In that case the test
      // counts as not run, although its start was announced, and the loop goes on just to list the
      // others.
      if (!signal.aborted) throw error;
      tests.push({ ...unrun, status: 'not-run' });
      isStopped = true;
    }
  }
  return {
    success: true,
    issues: [],
    tests,
    lineage: runLineageSchema.parse({ loads }),
    accounting: accountFor(tests, collector.tests.length),
  };
}

type TestModule =
  | { readonly issues: ModuleResult['issues'] }
  | {
      readonly collector: TestCollector;
      readonly sourceMap: string | undefined;
      readonly entryUrl: string;
    };

/** Bundles the file and runs it as far as its tests are declared. */
async function loadTestModule(file: string, { vm, signal, ...run }: FileRun): Promise<TestModule> {
  const controller = new AbortController();
  const timeout = Math.max(run.timeout, suiteTimes.test); // bundling has to come in it too
  const message = `${file} took longer than ${timeout} ms to declare its tests.`;
  const stopTimer = after(timeout, () => controller.abort(new Error(message)));
  // The timer and the run's signal abort the same controller, so the vm has to watch one signal.
  const forgetSignal = onAbort(signal, (reason) => controller.abort(reason));
  // Tells the two apart: a file is late only if the run itself was not aborted.
  const isLate = () => controller.signal.aborted && !signal.aborted;
  try {
    const collector = new TestCollector();
    // Has to come before bundling, so that the file's import of the library finds this collector.
    // A new collector for each file keeps their tests apart.
    registerMetrova(vm, collector.exports);
    const bundle = await vm.bundle({ entryPath: file }, controller.signal);
    // Warnings are left out, so the issues name just what stopped the bundling.
    if (!bundle.success) return { issues: bundle.issues.filter(isError).map(issueOf) };
    const { code, sourceMap } = bundle;
    const executed = await vm.execute(code, controller.signal);
    vm.forgetExecution(code);
    if (executed.success) {
      // What exports something helps other tests.
      const isEmpty =
        collector.tests.length === 0 && Object.keys(executed.value ?? {}).length === 0;
      if (isEmpty) {
        return {
          issues: [{ code: metrovaCodes.moduleFailed, message: `${file}: ${nothingTested}` }],
        };
      }
      return { collector, sourceMap, entryUrl: executed.entryUrl };
    }
    // Running out of time can show as a failed execution here or as an error in the catch below,
    // so both places check for it.
    if (isLate()) return { issues: [{ code: metrovaCodes.moduleTimeout, message }] };
    // An error thrown by the file's code is placed in its source by the source map; other issues
    // bring their own location.
    const { thrown, issues } = executed;
    return {
      issues: thrown
        ? diagnosticsOf(thrown.error, { sourceMap, entryUrl: thrown.entryUrl })
        : issues.map(issueOf),
    };
  } catch (error) {
    if (isLate()) return { issues: [{ code: metrovaCodes.moduleTimeout, message }] };
    throw error;
  } finally {
    // The run's signal outlives this file, so its listener has to go, as does the timer.
    stopTimer();
    forgetSignal();
  }
}

/** Lets the code that is bundled next import the library. */
export function registerMetrova(vm: ModuleVm, exports: TestCollector['exports']): void {
  // registerModule is handed over on its own, so it is bound to keep its vm.
  registerKernelModule(
    { bundler: { registryScope: 'metrova', registerModule: vm.registerModule.bind(vm) } },
    { name: 'metrova', exports, version: '1.0.0' },
  );
}

const isError = ({ severity }: KernelIssue) => severity === 'error';

export function issueOf({ message, location }: KernelIssue) {
  const place = location ? `${location.fileName}:${location.startLineNumber}: ` : '';
  return { code: metrovaCodes.moduleFailed, message: place + message };
}
