import type { KernelIssue } from '@zorlen/types';
import { evaluateOperationId } from '../../client/operations/operation-ids.ts';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { KernelEvaluateRequest } from '../../contracts/kernel.ts';
import type { GeometryResult } from '../../contracts/middleware.ts';
import { OperationAbortedError } from '../../contracts/operation-errors.ts';
import { createKernelSuccess, type KernelResult } from '../../contracts/results.ts';
import { wrapWithMiddleware } from '../../middleware/chain.ts';
import { parameterFactsOf } from '../../observation/parameter-facts.ts';
import { filesOf, nativeHandleKeyOf, sourceRevisionOf } from '../builds/build-identity.ts';
import { trackBuildPublication } from '../builds/build-publications.ts';
import type { NativeAbortTarget } from '../builds/native-aborts.ts';
import { bindNativeHandleSlots, createEvaluationSlot } from '../builds/native-handles.ts';
import { resolveCreateOptions } from '../options/option-admission.ts';
import { executableParameters } from '../parameters/executable-parameters.ts';
import { errorToRuntimeIssues, runtimeFailure, withModelFaults } from '../runtime-issues.ts';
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
      const built = await withModelFaults(() => buildFromOneState(work, attempt));
      if (built.success) await noteParameters(work, built.data);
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

/** A file that changes at every try is no source of a model. */
const mostTries = 5;

/** Files may be saved while the model is built of them. Then it is built again rather than of a mixture. */
async function buildFromOneState(
  work: DocumentWork,
  attempt: Attempt,
): Promise<KernelResult<EvaluationArtifact>> {
  const { changedPaths } = work.lane.running!;
  for (let tries = 1; ; tries += 1) {
    const built = await buildAndFollow(work, attempt);
    if (changedPaths.size === 0 || tries === mostTries) return built;
    changedPaths.clear();
  }
}

/** A model that fails may work once something that it read or missed changes. */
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
    if (!isBuilt && !controller.signal.aborted) {
      const read = work.lane.running!.readPaths;
      const kept = work.state.sources.fileContentCache.keys(); // kernels may have found it there
      await followPaths(work, document, [...document.watchPaths.keys(), ...read, ...kept]);
    }
  }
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
  const { services, revisions, dependencies } = work;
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
  if (work.lane.running!.changedPaths.size > 0) return mixedSources;

  const created = resolveCreateOptions(evaluateOptions, undefined, owner);
  if (!created.success) return created;
  const buildInput = { entryPath: entryPathOf(document.file), parameters, ...created.input };
  const nativeHandleKey = nativeHandleKeyOf(sources, parameters, created.input.options);
  const known = findSameBuild(document, nativeHandleKey);
  if (known) {
    known.slot.sources = sources;
    work.lane.running!.root!.reuse ??= 'cache';
    return createKernelSuccess({ ...known, inputs });
  }
  const slot = createEvaluationSlot(owner, { nativeHandleKey, sources, buildInput });
  const compute = trackBuildPublication(work.state, runtime.compute, slot);
  const built = wanted(await evaluateIntoSlot(work, slot, { ...runtime, compute }));
  bindNativeHandleSlots(slot, built);
  if (!built.success) return built;
  // A stored result has no handle, but the kernel may still have that of the same build.
  const { retainedEvaluation: retained } = work.state;
  const isRetained = !slot.live && retained?.nativeHandleKey === nativeHandleKey;
  if (isRetained) retained.sources = sources;
  const artifact: EvaluationArtifact = {
    slot: isRetained ? retained : slot,
    offers: built,
    inputs,
    variant: undefined,
    projections: new Map(),
  };
  return createKernelSuccess(artifact, built.issues);
}

const mixedSources = runtimeFailure(
  'SOURCE_CHANGED',
  'The files of the model changed while it was built. Evaluate it again.',
);

/** The model has been built already, before an edit of a comment or a look at other values. */
function findSameBuild(
  { current, committed }: DocumentRecord,
  nativeHandleKey: string,
): EvaluationArtifact | undefined {
  const same = [current, committed].find(
    (evaluation) => evaluation?.artifact?.slot.nativeHandleKey === nativeHandleKey,
  );
  // What was told of the model may name lines that have moved.
  return same?.result.issues.length === 0 ? same.artifact : undefined;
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
      const built = await work.handles.build(slot, { ...input, parameters }, runtime);
      return work.lane.running!.changedPaths.size > 0 ? mixedSources : built;
    });
  const chain = createChain(
    work,
    work.plugins.middleware.filter(({ enabled }) => enabled),
    runtime,
    [...sources, { type: 'parameters', value: buildInput.parameters }],
  );
  return wrapWithMiddleware('wrapEvaluate', evaluateByKernel, { ...chain, describe })(buildInput);
}

/** Only of a model that was described already: nobody has it described for the sake of observation. */
async function noteParameters(
  { lane, parameters: { latestManifest } }: DocumentWork,
  { slot: { owner, sources, buildInput }, inputs }: EvaluationArtifact,
): Promise<void> {
  const notes = lane.running?.root?.notes;
  if (!notes || !latestManifest) return;
  const entryPath = entryPathOf(owner.file);
  const { files } = sourceRevisionOf(entryPath, sources);
  const { scope, identity } = latestManifest;
  const isOfThisModel =
    scope.kind === 'source' &&
    scope.entry === entryPath &&
    Object.entries(identity.sourceFiles).every(([path, digest]) => files[path] === digest);
  if (!isOfThisModel) return;
  notes.parameters = await parameterFactsOf(
    latestManifest,
    buildInput?.parameters ?? inputs.parameters,
  );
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
