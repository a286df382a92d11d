/*
 * Evaluates a document's present inputs and spreads the result to waiting exports, the client and
 * the document's views. Scheduling enters a new pending evaluation, which ends the one before it
 * unless that is pinned, queues the staged files, and leaves the run to `runAnnounced`. The run
 * asks before and after the build whether it is still wanted. Publishing settles the pending
 * promise even for an overtaken result, but changes the document and emits events only for a
 * current one. An error becomes an unsuccessful evaluation, whereas an abort rejects the promise.
 */
import type { KernelIssue } from '@zorlen/types';
import { OperationAbortedError } from '../../contracts/operation-errors.ts';
import { evaluateOperationId } from '../../contracts/operation-ids.ts';
import type { KernelResult } from '../../contracts/results.ts';
import { sourceRevisionOf } from '../builds/build-identity.ts';
import type { NativeAbortTarget } from '../builds/native-aborts.ts';
import { errorToRuntimeIssues, withModelFaults } from '../runtime-issues.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import { isTimeout } from '../stop-reasons.ts';
import { runAnnounced } from './announced-operation.ts';
import { retryWhileFilesChange, type BuildRequest } from './build-model.ts';
import { assertWanted, isCurrent } from './currency.ts';
import { type DocumentWork, writeStage } from './document-work.ts';
import { tellMisleadingName } from './misleading-name.ts';
import { noteParameters } from './note-parameters.ts';
import type {
  DocumentRecord,
  Evaluation,
  EvaluationArtifact,
  EvaluationResult,
  PendingEvaluation,
} from './records.ts';
import type { Views } from './views.ts';
import { writeModelFiles } from './write-model-files.ts';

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

/**
 * Holds the intent and inputs as they were when it was scheduled. The document may move on
 * meanwhile, and comparing the two intents shows that it did.
 */
interface Attempt extends BuildRequest {
  /** Names the attempt's native work too. */
  readonly id: string;
  readonly transient: boolean;
}

export function createEvaluations(
  work: DocumentWork,
  views: Pick<Views, 'scheduleDocumentView'>,
): Evaluations {
  const { state, lane, events, aborts } = work;

  const evaluate = async (attempt: Attempt): Promise<EvaluationResult> => {
    // The attempt may have been overtaken or closed while it waited for its turn, so this comes
    // before any state is announced.
    assertWanted(attempt);
    const { document, intent, id, controller } = attempt;
    // The sequence becomes the client's evaluation id, and the remaining fields are passed on as
    // they are.
    const onBegin = ({ abortSequence, ...generation }: NativeAbortTarget) => {
      const evaluationId = String(abortSequence);
      events.onDocumentStateChanged({ state: 'evaluating' });
      events.onEvaluating({ documentId: document.id, intent, evaluationId, ...generation });
    };
    // The id was made from a number of `aborts.nextSequence()`, so turning it back gives the same
    // sequence for the native abort.
    return aborts.run({ sequence: Number(id), controller, onBegin }, async () => {
      const tried = await withModelFaults(() => retryWhileFilesChange(work, attempt));
      const built = await tellMisleadingName(work, document.file, tried);
      if (built.success) await noteParameters(work, built.data);
      // The build can take long. Asking again here keeps an unwanted result from writing model
      // files or being published.
      assertWanted(attempt);
      return publish(attempt, await writeModelFiles(work, attempt, built));
    });
  };

  /** Exports get what they wait for; the client and the views only what is still current. */
  const publish = (attempt: Attempt, built: KernelResult<EvaluationArtifact>): EvaluationResult => {
    const { document, intent, id, transient, inputs, pending } = attempt;
    const result = resultOf(work, attempt, built);
    const artifact = built.success ? built.data : undefined;
    // Keeps the map that the document has at this moment. It isn't copied, so it must be replaced
    // and not changed once the evaluation is out.
    const files = document.watchPaths;
    const evaluation: Evaluation = { id, intent, transient, inputs, files, result, artifact };
    pending.evaluation = evaluation;
    // The pins move from the pending entry to the finished evaluation: with two pins, it is
    // entered with a count of 2. This comes before the promise resolves, so those who wait find
    // their evaluation already held.
    if (pending.pins > 0) state.pinnedEvaluations.set(evaluation, pending.pins);
    pending.completion.resolve(evaluation);
    // An overtaken but pinned attempt stops here: its exports are served, and the document and the
    // client keep the newer state.
    if (!isCurrent(attempt)) return result;

    document.current = evaluation;
    // A transient result becomes the current one but leaves the last lasting evaluation in place.
    if (!transient) document.committed = evaluation;
    // A failed evaluation has no artifact, so the slot retained before stays.
    state.retainedEvaluation = artifact?.slot ?? state.retainedEvaluation;
    events.onEvaluated({ documentId: document.id, intent, ...result });
    events.onDocumentStateChanged(
      result.success ? { state: 'ready' } : { state: 'error', detail: summaryOf(result.issues) },
    );
    // The document's current evaluation is already set, which the views' renders need in order to
    // count as current.
    for (const view of document.views.values()) views.scheduleDocumentView(view, evaluation);
    return result;
  };

  const fail = (attempt: Attempt, operationId: string, error: unknown): void => {
    const { document, intent, id, controller } = attempt;
    // Without an abort, the error is published like a faulty model, which also resolves the
    // promise for waiting exports. After an abort nothing is published, and the client is told
    // only of a timeout.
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
      // Both must hold: the document watches its files, and the request allows relying on that. An
      // update without any change therefore reads the files again.
      const trustsWatch = document.watch && request.trustsWatch === true;
      const pending = expectEvaluation(document, request);
      const { controller } = pending;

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
      runAnnounced(work, {
        root: {
          operation: 'evaluate',
          operationId,
          transient,
          // The source revision is added only for phases that come with one.
          onPhase: (phase, sourceRevision) =>
            events.onDocumentProgressUpdate({
              documentId: document.id,
              intent,
              evaluationId: id,
              operationId,
              phase,
              ...(sourceRevision && { sourceRevision }),
            }),
        },
        controller,
        owners: [document],
        run: () => evaluate(attempt),
        onError: (error) => fail(attempt, operationId, error),
        onFinally() {
          // Rejecting a settled promise does nothing, so this reaches those who wait only if the
          // attempt was never published.
          pending.completion.reject(controller.signal.reason); // unless it has come
          // A newer evaluation may hold these places by now, and an older one that ends late
          // mustn't remove it.
          if (document.pending === pending) document.pending = undefined;
          if (document.pendingCommitted === pending) document.pendingCommitted = undefined;
        },
      });
    },
  };
}

/** Enters the evaluation as the latest one. */
function expectEvaluation(
  document: DocumentRecord,
  { transient = false }: EvaluationRequest,
): PendingEvaluation {
  const { pending: older } = document;
  // A pinned evaluation runs on beside the newer one. If there is no older one, the comparison
  // with 0 is false and nothing is aborted.
  if (older?.pins === 0) older.controller.abort(new OperationAbortedError());

  const pending: PendingEvaluation = {
    controller: new AbortController(),
    completion: Promise.withResolvers(),
    hasBegun: false,
    sources: undefined,
    evaluation: undefined,
    pins: 0,
  };
  pending.completion.promise.catch(() => undefined); // mostly nobody waits for it
  document.pending = pending;
  // A transient request leaves the pending lasting evaluation in its place, so an export can still
  // find and pin it.
  if (!transient) document.pendingCommitted = pending;
  return pending;
}

function resultOf(
  { offers, lane }: Pick<DocumentWork, 'offers' | 'lane'>,
  { id, transient, document, pending: { sources } }: Attempt,
  built: KernelResult<EvaluationArtifact>,
): EvaluationResult {
  const { issues } = built;
  // The sources stay undefined if the attempt failed before they were known, and the result then
  // carries no revision.
  const sourceRevision = sources && sourceRevisionOf(entryPathOf(document.file), sources);
  const printed = lane.running?.printed.end;
  const told = {
    id,
    transient,
    issues,
    ...(sourceRevision && { sourceRevision }),
    ...(printed !== undefined && { printed }),
  };
  if (!built.success) return { ...told, success: false };
  const { slot, offers: offered } = built.data;
  return {
    ...told,
    success: true,
    kernelId: slot.owner.binding!.kernel.entry.id,
    views: offers.getDocumentViewOffers(slot.owner, offered),
    exports: offers.getDocumentExportOffers(slot.owner, offered),
  };
}

function summaryOf(issues: readonly KernelIssue[]): string {
  return issues.map(({ message }) => message).join('\n');
}
