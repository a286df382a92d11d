import type { KernelIssue } from '@zorlen/types';
import { evaluateOperationId } from '../../client/operations/operation-ids.ts';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { KernelEvaluateRequest } from '../../contracts/kernel.ts';
import type { GeometryResult } from '../../contracts/middleware.ts';
import { OperationAbortedError } from '../../contracts/operation-errors.ts';
import { createKernelSuccess, type KernelResult } from '../../contracts/results.ts';
import { wrapWithMiddleware } from '../../middleware/chain.ts';
import { filesOf, nativeHandleKeyOf, sourceRevisionOf } from '../builds/build-identity.ts';
import { trackBuildPublication } from '../builds/build-publications.ts';
import type { NativeAbortTarget } from '../builds/native-aborts.ts';
import { createEvaluationSlot } from '../builds/native-handles.ts';
import { resolveCreateOptions } from '../options/option-admission.ts';
import { executableParameters } from '../parameters/executable-parameters.ts';
import { errorToRuntimeIssues, withModelFaults } from '../runtime-issues.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import type {
  DocumentInputs,
  DocumentRecord,
  Evaluation,
  EvaluationArtifact,
  EvaluationResult,
  EvaluationSlot,
  PendingEvaluation,
} from '../state.ts';
import { isTimeout } from '../stop-reasons.ts';
import { assertWanted, isCurrent, type Claim } from './currency.ts';
import {
  createChain,
  createOperationOwner,
  enterOperation,
  runAnnounced,
  writeStage,
  type DocumentWork,
} from './document-work.ts';
import type { Views } from './views.ts';

export interface Evaluations {
  /** Evaluates the inputs that the document has now. An older evaluation that is still to come ends. */
  scheduleDocumentEvaluation(document: DocumentRecord, request?: EvaluationRequest): void;
}

export interface EvaluationRequest {
  readonly transient?: boolean | undefined;
  readonly stage?: Readonly<Record<string, Uint8Array>> | undefined;
  /** Files that nothing was heard of aren't read again. If something is, a document that watches follows. */
  readonly trustsWatch?: boolean;
}

interface Attempt extends Claim {
  /** Also the sequence of its native work. */
  readonly id: string;
  readonly inputs: DocumentInputs;
  readonly transient: boolean;
  readonly trustsWatch: boolean;
  /** The request's own files are written before anything is read. */
  readonly staged: Promise<void> | undefined;
  readonly pending: PendingEvaluation;
}

export function createEvaluations(
  work: DocumentWork,
  views: Pick<Views, 'scheduleDocumentView'>,
): Evaluations {
  const { state, lane, events, aborts } = work;

  const evaluate = async (attempt: Attempt): Promise<EvaluationResult> => {
    assertWanted(attempt);
    const { document, intent, id, controller } = attempt;
    const onBegin = ({ abortSequence, ...generation }: NativeAbortTarget) => {
      const evaluationId = String(abortSequence);
      events.onDocumentStateChanged({ state: 'evaluating' });
      events.onEvaluating({ documentId: document.id, intent, evaluationId, ...generation });
    };
    return aborts.run({ sequence: Number(id), controller, onBegin }, async () => {
      const built = await withModelFaults(() => buildAndFollow(work, attempt));
      assertWanted(attempt);
      return publish(attempt, built);
    });
  };

  /** Exports get what they wait for; the client and the views only what is still current. */
  const publish = (attempt: Attempt, built: KernelResult<EvaluationArtifact>): EvaluationResult => {
    const { document, intent, id, transient, inputs, pending } = attempt;
    const result = resultOf(work, attempt, built);
    const artifact = built.success ? built.data : undefined;
    const evaluation: Evaluation = { id, intent, transient, inputs, result, artifact };
    pending.evaluation = evaluation;
    if (pending.pins > 0) state.pinnedEvaluations.set(evaluation, pending.pins);
    pending.completion.resolve(evaluation);
    if (!isCurrent(attempt)) return result;

    document.current = evaluation;
    if (!transient) document.committed = evaluation;
    state.retainedEvaluation = artifact?.slot ?? state.retainedEvaluation;
    events.onEvaluated({ documentId: document.id, intent, ...result });
    events.onDocumentStateChanged(
      result.success ? { state: 'ready' } : { state: 'error', detail: summaryOf(result.issues) },
    );
    for (const view of document.views.values()) views.scheduleDocumentView(view, evaluation);
    return result;
  };

  const fail = (attempt: Attempt, operationId: string, error: unknown): void => {
    const { document, intent, id, controller } = attempt;
    if (!controller.signal.aborted) {
      publish(attempt, { success: false, issues: errorToRuntimeIssues(error) });
      return;
    }
    if (!isTimeout(controller.signal)) return;
    events.onDocumentError({
      scope: 'operation',
      documentId: document.id,
      intent,
      evaluationId: id,
      operationId,
      code: 'OPERATION_TIMEOUT',
      phase: 'evaluate',
      message: 'Document evaluation timed out.',
    });
  };

  return {
    scheduleDocumentEvaluation(document, request = {}) {
      const { transient = false, stage } = request;
      const trustsWatch = document.watch && request.trustsWatch === true;
      const { pending: older } = document;
      if (older?.pins === 0) older.controller.abort(new OperationAbortedError());

      const controller = new AbortController();
      const pending: PendingEvaluation = {
        controller,
        completion: Promise.withResolvers(),
        hasBegun: false,
        evaluation: undefined,
        pins: 0,
      };
      pending.completion.promise.catch(() => undefined); // mostly nobody waits for it
      document.pending = pending;
      if (!transient) document.pendingCommitted = pending;

      // Written in any case: a newer request counts on the files of the older ones.
      const staged = stage && lane.enqueueOperation(() => writeStage(work, stage, document));
      staged?.catch(() => undefined); // the evaluation fails with it
      const { intent, inputs } = document;
      const id = String(aborts.nextSequence());
      const attempt: Attempt = {
        document,
        intent,
        controller,
        id,
        inputs,
        transient,
        trustsWatch,
        staged,
        pending,
      };
      const operationId = evaluateOperationId(document.id, id);
      const leave = enterOperation(state, controller, { names: [operationId], owners: [document] });
      runAnnounced(work, {
        root: {
          operation: 'evaluate',
          operationId,
          transient,
          onPhase: (phase) =>
            events.onDocumentProgressUpdate({
              documentId: document.id,
              intent,
              evaluationId: id,
              operationId,
              phase,
            }),
        },
        controller,
        run: () => evaluate(attempt),
        onError: (error) => fail(attempt, operationId, error),
        onFinally() {
          leave();
          pending.completion.reject(controller.signal.reason); // unless it has come
          if (document.pending === pending) document.pending = undefined;
          if (document.pendingCommitted === pending) document.pendingCommitted = undefined;
        },
      });
    },
  };
}

async function buildAndFollow(
  work: DocumentWork,
  attempt: Attempt,
): Promise<KernelResult<EvaluationArtifact>> {
  const { document, controller } = attempt;
  let isBuilt = false;
  try {
    const built = await buildModel(work, attempt);
    isBuilt = built.success;
    return built;
  } finally {
    if (!controller.signal.aborted) {
      if (!isBuilt) await followFailure(work, document);
      followMixture(work, document);
    }
  }
}

/** The model may work once something that it read or missed changes. */
async function followFailure(work: DocumentWork, document: DocumentRecord): Promise<void> {
  const read = work.lane.running?.readPaths ?? [];
  const kept = work.state.sources.fileContentCache.keys(); // kernels may have found it there
  await followPaths(work, document, [...document.watchPaths.keys(), ...read, ...kept]);
}

/** Files that changed while they were read are different from whatever is on disk now. */
function followMixture({ lane, watch }: DocumentWork, document: DocumentRecord): void {
  const paths = [...(lane.running?.changedPaths ?? [])];
  if (paths.length === 0) return;
  document.watchPaths = new Map([
    ...document.watchPaths,
    ...paths.map((path) => [path, ''] as const),
  ]);
  watch.changes.emit({ paths });
}

/** From now on, the document is made from these files as they are known. */
async function followPaths(
  { revisions, watch }: DocumentWork,
  document: DocumentRecord,
  paths: readonly string[],
): Promise<void> {
  document.watchPaths = await revisions.hashesOf([entryPathOf(document.file), ...paths]);
  if (document.watch) watch.reconcileWatchSet();
}

async function buildModel(
  work: DocumentWork,
  attempt: Attempt,
): Promise<KernelResult<EvaluationArtifact>> {
  const { services, revisions, dependencies, handles } = work;
  const { document, inputs, staged, pending, trustsWatch } = attempt;
  const { parameters, evaluateOptions } = inputs;
  const wanted = <Value>(value: Value): Value => {
    assertWanted(attempt);
    return value;
  };

  wanted(await staged);
  wanted(await revisions.revalidateRetainedFiles({ trustsWatch }));
  await followPaths(work, document, [...document.watchPaths.keys()]);
  pending.hasBegun = true;
  const owner = createOperationOwner(work, document.file, 'document');
  const runtime = services.createRuntime();
  const sources = wanted(await dependencies.sourceDependencies(owner, runtime, 'wrapEvaluate'));
  await followPaths(
    work,
    document,
    filesOf(sources).map(({ path }) => path),
  );

  const created = resolveCreateOptions(evaluateOptions, undefined, owner);
  if (!created.success) return created;
  const buildInput = { entryPath: entryPathOf(document.file), parameters, ...created.input };
  const nativeHandleKey = nativeHandleKeyOf(sources, parameters, created.input.options);
  const slot = createEvaluationSlot(owner, { nativeHandleKey, sources, buildInput });
  const compute = trackBuildPublication(work.state, runtime.compute, slot);
  const built = wanted(await evaluateIntoSlot(work, slot, { ...runtime, compute }));
  handles.bindNativeHandleSlots(slot, built);
  if (!built.success) return built;
  // A stored result has no handle, but the kernel may still have that of the same build.
  const { retainedEvaluation: retained } = work.state;
  const isRetained = !slot.live && retained?.nativeHandleKey === nativeHandleKey;
  const artifact: EvaluationArtifact = {
    slot: isRetained ? retained : slot,
    offers: built,
    inputs,
    variant: undefined,
    projections: new Map(),
  };
  return createKernelSuccess(artifact, built.issues);
}

/** Runs the kernel with middleware around it. Units of parameters are resolved last: middleware may add some. */
function evaluateIntoSlot(
  work: DocumentWork,
  slot: EvaluationSlot,
  runtime: KernelRuntime,
): Promise<GeometryResult> {
  const { owner, sources } = slot;
  const buildInput = slot.buildInput!;
  let described: ReturnType<typeof work.parameters.getParametersInLane> | undefined;
  const describe = () => (described ??= work.parameters.getParametersInLane(owner));
  const evaluateByKernel = (input: KernelEvaluateRequest) =>
    withModelFaults(async () => {
      const parameters = await executableParameters(input.parameters, describe);
      return work.handles.build(slot, { ...input, parameters }, runtime);
    });
  const chain = createChain(
    work,
    work.plugins.middleware.filter(({ enabled }) => enabled),
    runtime,
    [...sources, { type: 'parameters', value: buildInput.parameters }],
  );
  return wrapWithMiddleware('wrapEvaluate', evaluateByKernel, { ...chain, describe })(buildInput);
}

function resultOf(
  { offers }: Pick<DocumentWork, 'offers'>,
  { id, transient, document }: Attempt,
  built: KernelResult<EvaluationArtifact>,
): EvaluationResult {
  if (!built.success) return { success: false, id, transient, issues: built.issues };
  const { slot, offers: offered } = built.data;
  return {
    success: true,
    id,
    transient,
    issues: built.issues,
    kernelId: slot.owner.binding!.kernel.entry.id,
    sourceRevision: sourceRevisionOf(entryPathOf(document.file), slot.sources),
    views: offers.getDocumentViewOffers(slot.owner, offered),
    exports: offers.getDocumentExportOffers(slot.owner, offered),
  };
}

function summaryOf(issues: readonly KernelIssue[]): string {
  return issues.map(({ message }) => message).join('\n');
}
