/*
 * Keeps the client's side of one open document: it sends requests to the host and passes on what
 * comes back to the evaluation, the exports and the views. Each update raises an intent, and the
 * host then names the evaluations that it begins for it. Events that don't match both the latest
 * intent and the latest evaluation are not admitted as results. `start` has to follow
 * construction, since it sends the opening request. The document ends once, through `close`, which
 * tells the host, or through `terminate`, which doesn't.
 */
import { onAbort, randomUuid, type Unsubscribe } from '@zorlen/core';
import { abortReason, type DocumentAbortTarget } from '../../contracts/document-abort.ts';
import type { DocumentExportResult } from '../../contracts/document-protocol/calls.ts';
import type {
  DocumentOpenRequest,
  EvaluatedEvent,
  EvaluatingEvent,
  OperationErrorEvent,
  ProgressEvent,
} from '../../contracts/document-protocol/notifications.ts';
import { evaluateOperationId } from '../../contracts/operation-ids.ts';
import type { SourceRevision } from '../../contracts/results.ts';
import type { SettleReason } from '../operations/operation-outcome.ts';
import type { AttemptFacts } from '../operations/operation-record.ts';
import { pendingOperationId } from '../operations/pending-operation-ids.ts';
import { withStagedFiles } from '../runtime-source.ts';
import { failedQuietly, type WaitOptions } from '../waiting.ts';
import { CurrentValue } from './current-value.ts';
import { DocumentDescription } from './document-description.ts';
import { DocumentExports } from './document-exports.ts';
import type { DocumentSession, HostOperation } from './document-session.ts';
import { LatestResult } from './latest-result.ts';
import { OpenView } from './open-view.ts';
import type {
  CurrentEvaluation,
  DocumentChange,
  DocumentEvents,
  EvaluationOutcome,
  ExportOptions,
  RuntimeDocument,
} from './runtime-document.ts';
import type { RuntimeDocumentView, ViewRequest } from './runtime-document-view.ts';

/**
 * The two omitted fields are filled in by the document itself when it starts.
 */
export type DocumentInput = Omit<DocumentOpenRequest, 'documentId' | 'intent'>;

export class OpenDocument implements RuntimeDocument {
  readonly id = randomUuid();
  /**
   * Views are added by `view` and take themselves out when they close or terminate.
   */
  readonly views = new Map<string, OpenView>();
  readonly #session: DocumentSession;
  readonly #input: DocumentInput;
  readonly #evaluation: LatestResult<EvaluatedEvent, CurrentEvaluation, 'evaluating'>;
  /**
   * Set from progress as well as from results, so listeners can learn of the sources before the
   * evaluation is done.
   */
  readonly #sources = new CurrentValue<SourceRevision>('document-sources');
  readonly #exports: DocumentExports;
  readonly #description: DocumentDescription;
  /** Grows with every update: the host ignores what carries an older one, and so do we. */
  #intent = 1;
  /** The evaluation of this intent that the host has begun last. */
  #begun: EvaluatingEvent | undefined;
  /**
   * Called on leaving, so that a signal that outlives the document doesn't hold on to it.
   */
  #forgetSignal: Unsubscribe | undefined;

  constructor(session: DocumentSession, input: DocumentInput) {
    this.#session = session;
    this.#input = input;
    this.#evaluation = new LatestResult({
      session,
      kind: 'evaluate',
      working: 'evaluating',
      timeoutMessage: 'Document evaluation timed out.',
      failsUpdates: false,
      // Asked anew each time, because the operation's id changes once the host has begun.
      operation: () => this.#operation(),
      outcomeOf: (evaluation) => ({ superseded: false, evaluation }),
    });
    this.#exports = new DocumentExports(session, this);
    this.#description = new DocumentDescription((signal) =>
      session.settings.describe(input.file, signal),
    );
  }

  start(signal: AbortSignal | undefined): void {
    // Comes before sending, so that a failed send finds an attempt and a deadline to settle.
    this.#evaluation.expect({ isRequested: true });
    const request = { ...this.#input, documentId: this.id, intent: this.#intent };
    try {
      this.#session.link.tell('open', request);
    } catch (error) {
      // The host never got the document, so this must not be `close`, which would send a message
      // about it.
      return this.terminate(error, { type: 'rejected', error });
    }
    this.#forgetSignal = onAbort(signal, () => this.close());
  }

  on<Name extends keyof DocumentEvents>(
    event: Name,
    handler: (value: DocumentEvents[Name]) => void,
    options?: WaitOptions,
  ): Unsubscribe {
    const values: {
      /**
       * The mapped type demands an entry for each event, with the value type that its handlers
       * expect.
       */
      [Each in keyof DocumentEvents]: Pick<CurrentValue<DocumentEvents[Each]>, 'subscribe'>;
    } = {
      status: this.#evaluation.status,
      evaluated: this.#evaluation.value,
      sources: this.#sources,
      described: this.#description,
    };
    return values[event].subscribe(handler, options);
  }

  evaluation(options?: WaitOptions): Promise<EvaluationOutcome> {
    return this.#evaluation.read(options);
  }

  update({ stage, ...change }: DocumentChange): Promise<EvaluationOutcome> {
    // Kept local until the message is sent: a refused update leaves the document at its old
    // intent, with its result intact.
    const intent = this.#intent + 1;
    try {
      // Thrown inside the `try`, so a closed document gives a rejected promise and not an
      // exception.
      this.#evaluation.assertOpen();
      const { stage: files } = withStagedFiles({ file: this.#input.file }, stage);
      const request = { ...change, ...(files && { stage: files }), documentId: this.id, intent };
      this.#session.link.tell('update', request);
    } catch (error) {
      return failedQuietly(error);
    }
    // Needs the old `#begun` for its abort target, so it has to run before that is cleared.
    this.#stopNativeWork(this.#begun);
    for (const view of this.views.values()) view.stopNativeWork();
    this.#intent = intent;
    this.#begun = undefined;
    // Settles the earlier callers. It must precede `waitForUpdate`, or this update's own caller
    // would be superseded too.
    this.#evaluation.supersede();
    this.#evaluation.value.clear();
    const outcome = this.#evaluation.waitForUpdate();
    // Comes after the caller is registered, since a status handler may update again and must then
    // find that caller to supersede.
    this.#evaluation.expect({ isRequested: true });
    return outcome;
  }

  view(request: ViewRequest = {}): RuntimeDocumentView {
    this.#evaluation.assertOpen();
    const view = new OpenView(this.#session, this, request);
    // Registered before it starts: a start that fails removes the view from the map, and adding it
    // afterwards would leave an ended view there.
    this.views.set(view.id, view);
    view.start();
    return view;
  }

  async export(target: string, options: ExportOptions = {}): Promise<DocumentExportResult> {
    // As the method is async, a closed document rejects here, whereas `view` throws directly.
    this.#evaluation.assertOpen();
    return this.#exports.run(target, options);
  }

  close(): void {
    if (this.#evaluation.hasEnded) return;
    const { abortTarget } = this.#operation();
    if (abortTarget) this.#session.settings.signalAbort(abortTarget, abortReason.superseded);
    // Marks the end before anything else is closed, so a handler that calls `close` again returns
    // at the check above.
    this.#evaluation.close();
    this.#exports.abandonAll();
    // Each view deletes itself from the map during this loop, which iterating over a Map allows.
    for (const view of this.views.values()) view.close();
    this.#session.link.tell('close', { documentId: this.id });
    this.#leave();
  }

  /** The host is gone, or never had the document. */
  terminate(error: unknown, reason: SettleReason): void {
    if (this.#evaluation.hasEnded) return;
    this.#evaluation.terminate(error, reason);
    this.#exports.terminate(error, reason);
    for (const view of this.views.values()) view.terminate(error, reason);
    this.#leave();
  }

  get intent(): number {
    return this.#intent;
  }

  get evaluationId(): string | undefined {
    return this.#begun?.evaluationId;
  }

  /** What the records of operations tell of the document. */
  get facts(): AttemptFacts {
    const entryFormat = this.#session.settings.entryFormat(this.#input.file.filename);
    return { kernel: this.#evaluation.value.current?.kernelId, entryFormat };
  }

  /** Whether a rendering shows the model as it is now. */
  isCurrent(event: { readonly intent: number; readonly evaluationId: string }): boolean {
    // The intent alone isn't enough: a changed file starts another evaluation under the same one.
    // Nor does anything count once the evaluation was given up or has ended.
    return (
      event.intent === this.#intent &&
      event.evaluationId === this.evaluationId &&
      this.#evaluation.isWanted
    );
  }

  onEvaluating(event: EvaluatingEvent): void {
    if (event.intent !== this.#intent) {
      this.#stopNativeWork(event); // the host has begun it before it heard of the update
      return;
    }
    // An update clears `#begun`, so finding one here means a second evaluation for the same
    // intent.
    const isAnother = this.#begun !== undefined; // a file has changed
    this.#begun = event;
    // Callers still waiting are not superseded here: if intent 2 gets a second evaluation before
    // the first is done, they receive the second one's result.
    if (isAnother) this.#evaluation.expect({ isRequested: false });
    // Reads the operation's id through `#operation`, so `#begun` must already be the new event.
    this.#evaluation.begin('evaluate', this.facts);
    for (const view of this.views.values()) view.onEvaluating(event);
  }

  onEvaluated(event: EvaluatedEvent): void {
    if (!this.isCurrent({ intent: event.intent, evaluationId: event.id })) return;
    if (event.sourceRevision) this.#sources.set(event.sourceRevision);
    this.#evaluation.admit(event, { kernel: event.kernelId });
    // The description doesn't follow a transient evaluation.
    if (!event.transient) this.#description.follow(event.sourceRevision);
  }

  onProgress(event: ProgressEvent): void {
    if (event.operationId === this.#operation().operationId) {
      this.#evaluation.onProgress(event.phase);
      if (event.sourceRevision) this.#sources.set(event.sourceRevision);
    }
    this.#exports.onProgress(event);
    // Passed to every view, as each compares the operation's id with its own.
    for (const view of this.views.values()) view.onProgress(event);
  }

  onErrorEvent(event: OperationErrorEvent): void {
    if (event.operationId === this.#operation().operationId) this.#evaluation.onErrorEvent(event);
    for (const view of this.views.values()) view.onErrorEvent(event);
  }

  /** A host that runs native work hears of no update. Exports may wait for an evaluation that nobody else does. */
  #stopNativeWork(begun: EvaluatingEvent | undefined): void {
    if (!begun || this.#exports.areRunning) return;
    this.#session.settings.signalAbort(abortTargetOf(begun), abortReason.superseded);
  }

  #operation(): HostOperation {
    // Until the host begins, there is a provisional id and no abort target, hence nothing to
    // signal.
    if (!this.#begun) {
      return { operationId: pendingOperationId('evaluation', this.id, this.#intent) };
    }
    return {
      operationId: evaluateOperationId(this.id, this.#begun.evaluationId),
      abortTarget: abortTargetOf(this.#begun),
    };
  }

  #leave(): void {
    this.#description.dispose();
    this.#sources.dispose();
    this.#forgetSignal?.();
    this.#session.forget(this);
  }
}

function abortTargetOf({ evaluationId, abortGeneration }: EvaluatingEvent): DocumentAbortTarget {
  return { sequence: evaluationId, generation: abortGeneration };
}
