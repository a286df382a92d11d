/*
 * Runs one declared test and gathers its claims, diagnostics and duration into a result. While the
 * test runs, the collector holds a scope whose functions load models and judge claims, and both
 * note their promises so that the test ends only when they have settled. The test's own work races
 * against the timeout and the abort signal. A loaded model is a bare handle, and its evidence is
 * found through a WeakMap that the file's tests share. The collector holds one scope at a time, so
 * tests that share it must run one after the other.
 */
import { setImmediate } from 'node:timers/promises';
import { after, messageOf, onAbort } from '@zorlen/core';
import { createModelIssue } from '@zorlen/runtime/kernel-services';
import type {
  DeclaredTest,
  LoadedModel,
  ModelRequest,
  TestCollector,
} from '../authoring/library.ts';
import { metrovaCodes } from '../codes.ts';
import type { EvidenceStore } from '../engine/evidence-store.ts';
import type { Evidence } from '../evidence/evidence.ts';
import { judgeClaim, type ClaimSubject } from '../engine/judge-claim.ts';
import type { EngineLimits } from '../engine/limits.ts';
import {
  MetrovaError,
  type LoadLineage,
  type MetrovaDiagnostic,
  type RunnerAssertion,
  type RunnerTest,
} from '../results.ts';

/** What the tests of one file share. */
export interface FileScope {
  readonly collector: TestCollector;
  readonly store: EvidenceStore;
  readonly limits: EngineLimits;
  /** Milliseconds for each test. */
  readonly timeout: number;
  /**
   * For loads that set no limit of their own; claims are still capped by
   * `limits.maxWorkUnitLimit`.
   */
  readonly workUnitLimit: number;
  /**
   * Its abort makes runTest() throw instead of giving a result.
   */
  readonly signal: AbortSignal;
  readonly sourceMap: string | undefined;
  readonly entryUrl: string;
  /**
   * In the order of the calls, failed loads included. Ids come from its length, so nothing may be
   * removed.
   */
  readonly loads: LoadLineage[];
  /**
   * Keyed by the identity of the handle that admit() makes: a copy of a model has no subject.
   */
  readonly subjects: WeakMap<object, Subject>;
}

export async function runTest(
  { name, suite, run }: DeclaredTest,
  ordinal: number,
  scope: FileScope,
): Promise<RunnerTest> {
  const start = performance.now();
  const assertions: Promise<RunnerAssertion>[] = [];
  // Loads and judgements alike, for untilSettled(). The list may grow while that waits.
  const started: Promise<unknown>[] = [];
  const diagnostics: MetrovaDiagnostic[] = [];
  let isOver = false;
  /** A test that is late goes no further once it has waited for this: its claims would count for the next one. */
  const unlessOver = async <Value>(work: Promise<Value>): Promise<Value> => {
    try {
      return await work;
    } finally {
      // A promise that never settles stops the late test at its await, for failed work too, since
      // the `finally` holds back the error as well.
      if (isOver) await new Promise(() => undefined);
    }
  };
  scope.collector.scope = {
    load(request) {
      const loading = unlessOver(load(request, scope));
      started.push(loading);
      return loading;
    },
    async claim(matcher, model, expected, { workUnitLimit }) {
      const subject = subjectOf(model, scope);
      if (!subject)
        throw new TypeError(
          'expectGeo() needs a model that loadModel() has given. Is an await missing?',
        );
      // Nothing is awaited between reading the length and the push below, so ids are unique and
      // follow the order of the calls: the second claim of test 3 is "3.1". The claim's own limit
      // goes before that of the load, and neither can exceed the maximum.
      const claim = {
        claimId: `${ordinal}.${assertions.length}`,
        matcher,
        subject,
        expected,
        workUnitLimit: Math.min(
          workUnitLimit ?? subject.workUnitLimit,
          scope.limits.maxWorkUnitLimit,
        ),
      };
      const judging = {
        limits: scope.limits,
        subjectOf: (other: unknown) => subjectOf(other, scope),
      };
      // Claims are judged one after the other, so that each has its own time.
      const judged = Promise.resolve(assertions.at(-1)).then(() => judgeClaim(claim, judging));
      assertions.push(judged);
      started.push(judged);
      await unlessOver(judged);
    },
  };

  // What fails while nobody waits for it would end the process, and the tests that follow with it.
  const noteUnhandled = (reason: unknown) => diagnostics.push(...diagnosticsOf(reason, scope));
  process.on('unhandledRejection', noteUnhandled);
  // It can only reject, so it ends the race early or not at all.
  const late = Promise.withResolvers<never>();
  const stopTimer = after(scope.timeout, () => late.reject(timedOut(scope.timeout)));
  const forgetSignal = onAbort(scope.signal, (reason) => late.reject(reason));
  try {
    // The async wrapper also turns an error that run() throws at once into a rejection. After such
    // a failure, started work isn't waited for.
    const whole = (async () => {
      await run();
      await untilSettled(started);
    })();
    await Promise.race([whole, late.promise]);
    // A test that already has a diagnostic, such as one from an unhandled rejection, isn't also
    // told that it claims nothing.
    if (assertions.length + diagnostics.length === 0) diagnostics.push(withoutClaims);
  } catch (error) {
    // An abort concerns more than this test, so it goes to the caller. The cleanup below still
    // happens.
    if (scope.signal.aborted) throw error;
    diagnostics.push(...diagnosticsOf(error, scope));
  } finally {
    isOver = true;
    process.off('unhandledRejection', noteUnhandled);
    stopTimer();
    forgetSignal();
    scope.collector.scope = undefined;
  }
  // The status is the same after an error or a timeout: what went wrong is in the diagnostics.
  return {
    name,
    suite,
    ordinal,
    status: 'done',
    assertions: await settledOf(assertions),
    diagnostics,
    durationMs: Math.round(performance.now() - start),
  };
}

/** Waits also for what a test itself doesn't wait for, and for the claims that it makes once a model is there. */
async function untilSettled(started: readonly Promise<unknown>[]): Promise<void> {
  // Starting at -1 gives even an empty list one turn, in which Node.js can report unhandled
  // rejections. If a load that isn't awaited leads to a claim, the first round sees 1 promise, the
  // second sees 2, and the loop ends as the length stays 2.
  let settled = -1;
  while (settled < started.length) {
    settled = started.length;
    await Promise.allSettled(started);
    await setImmediate();
  }
}

const withoutClaims: MetrovaDiagnostic = {
  code: metrovaCodes.testFailed,
  severity: 'error',
  message: 'The test claims nothing about a model.',
  suggestion: 'Keep the requirement and state it with a matcher of expectGeo().',
};

async function load(request: ModelRequest, scope: FileScope): Promise<LoadedModel> {
  // Without the empty object, a call without arguments would fail here rather than with the advice
  // below.
  const { file, format = 'glb', workUnitLimit = scope.workUnitLimit, ...rest } = request ?? {};
  if (typeof file !== 'string' || file === '' || (format !== 'glb' && format !== 'step')) {
    throw new TypeError(
      "loadModel() needs { file: 'path/of/model.ts' }, and the format 'glb' or 'step'.",
    );
  }
  const loadId = `load-${scope.loads.length + 1}`;
  // Entered as failed before the load begins, so a load that throws needs no further step. The
  // index is kept because loads that run side by side may finish in another order.
  const lineage: LoadLineage = { loadId, status: 'failed', evidence: { sourcePath: file } };
  const at = scope.loads.push(lineage) - 1;
  const { evidence, sourceRevision } = await scope.store.load({ ...rest, file, format });
  scope.loads[at] = {
    loadId,
    status: 'complete',
    evidence: {
      sourcePath: file,
      ...(sourceRevision && {
        sourceRevision: { entry: sourceRevision.entry, files: { ...sourceRevision.files } },
      }),
    },
  };
  const isRegion = request.region !== undefined;
  return admit(file, { loadId, evidence, isRegion, workUnitLimit }, scope);
}

type Subject = ClaimSubject & { readonly workUnitLimit: number };

/** Gives the test what it can make claims about. */
function admit(file: string, subject: Subject, scope: FileScope): LoadedModel {
  // A part of a model is a subject of its own with the same load and limit. After
  // `part('lid').place('left')`, `chosen` is ['lid', 'left'].
  const choose = (name: string, evidence: Evidence) =>
    admit(file, { ...subject, evidence, chosen: [...(subject.chosen ?? []), name] }, scope);
  const model = Object.freeze({
    file,
    part: (name: string) => choose(name, subject.evidence.part(name)),
    place: (name: string) => choose(name, subject.evidence.place(name)),
  });
  scope.subjects.set(model, subject);
  return model;
}

/**
 * A promise whose await was forgotten is an object too, but has no entry, which leads to the error
 * in claim().
 */
function subjectOf(model: unknown, { subjects }: FileScope) {
  return typeof model === 'object' && model !== null ? subjects.get(model) : undefined;
}

/** The results of the claims. Claims that are still being judged after the end are left out. */
async function settledOf(
  assertions: readonly Promise<RunnerAssertion>[],
): Promise<RunnerAssertion[]> {
  // A settled assertion stands first in its race and wins; one that is still pending loses to the
  // symbol. The order of the claims is kept.
  const pending = Symbol('pending');
  const settled = await Promise.all(
    assertions.map((assertion) => Promise.race([assertion, Promise.resolve(pending)])),
  );
  return settled.filter((assertion): assertion is RunnerAssertion => assertion !== pending);
}

function timedOut(milliseconds: number): MetrovaError {
  return new MetrovaError([timeoutDiagnostic(milliseconds)]);
}

export function timeoutDiagnostic(milliseconds: number): MetrovaDiagnostic {
  return {
    code: metrovaCodes.testTimeout,
    severity: 'error',
    message: `The test took longer than ${milliseconds} ms.`,
    details: { limit: milliseconds, unit: 'ms' },
  };
}

/**
 * Errors that carry diagnostics, such as the timeout, pass unchanged. Others get their place in
 * front if one is found, as in "box.test.ts:12: " before the message.
 */
export function diagnosticsOf(
  error: unknown,
  { sourceMap, entryUrl }: Pick<FileScope, 'sourceMap' | 'entryUrl'>,
): readonly MetrovaDiagnostic[] {
  if (error instanceof MetrovaError) return error.diagnostics;
  const { location } = createModelIssue(error, { kernelId: 'metrova', sourceMap, entryUrl });
  const place = location ? `${location.fileName}:${location.startLineNumber}: ` : '';
  return [{ code: metrovaCodes.testFailed, severity: 'error', message: place + messageOf(error) }];
}
