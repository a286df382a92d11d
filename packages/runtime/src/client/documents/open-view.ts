/*
 * Keeps the client's side of one view, whose rendering depends on both its own latest request and
 * the document's latest evaluation. A change to either one supersedes what was awaited and expects
 * another rendering. The host's events arrive through the document: `onRendering` names the work,
 * `onProgress` may add the target for aborting it, and `onRendered` admits the result once its
 * bytes are taken. Since messages can cross, each event is checked against the current request and
 * evaluation before it counts.
 */
import { randomUuid, type Unsubscribe } from '@zorlen/core';
import { abortReason } from '../../contracts/document-abort.ts';
import type {
  DeliveredRendering,
  EvaluatingEvent,
  OperationErrorEvent,
  ProgressEvent,
  RenderedEvent,
  RenderingEvent,
} from '../../contracts/document-protocol/notifications.ts';
import { isRenderOf, renderOperationId } from '../../contracts/operation-ids.ts';
import type { SettleReason } from '../operations/operation-outcome.ts';
import { pendingOperationId } from '../operations/pending-operation-ids.ts';
import { failedQuietly, type WaitOptions } from '../waiting.ts';
import type { CurrentValue } from './current-value.ts';
import type { DocumentSession, HostOperation } from './document-session.ts';
import { LatestResult } from './latest-result.ts';
import type { OpenDocument } from './open-document.ts';
import type {
  CurrentRendering,
  RenderingOutcome,
  RuntimeDocumentView,
  ViewChange,
  ViewEvents,
  ViewRequest,
} from './runtime-document-view.ts';

export class OpenView implements RuntimeDocumentView {
  /** The subscription's id on the host. */
  readonly id = randomUuid();
  readonly #session: DocumentSession;
  readonly #document: OpenDocument;
  readonly #request: ViewRequest;
  readonly #rendering: LatestResult<RenderedEvent, CurrentRendering, 'rendering'>;
  /**
   * Replaced with each update; a rendering that carries another id belongs to an older request and
   * is ignored.
   */
  #requestId = randomUuid();
  /** The document's intent when the request was made. */
  #intent: number;
  /**
   * Undefined as long as the host has begun no evaluation that this view knows of.
   */
  #evaluationId: string | undefined;
  /** The host's rendering of this request and evaluation, and its native part while that runs. */
  #begun: HostOperation | undefined;

  constructor(session: DocumentSession, document: OpenDocument, request: ViewRequest) {
    this.#session = session;
    this.#document = document;
    this.#request = request;
    this.#intent = document.intent;
    // An evaluation that began before the view was opened isn't announced to it again, so its id
    // is taken over here.
    this.#evaluationId = document.evaluationId;
    this.#rendering = new LatestResult({
      session,
      kind: 'render',
      working: 'rendering',
      timeoutMessage: 'View rendering timed out.',
      failsUpdates: true,
      operation: () => this.#operation(),
      outcomeOf: (rendering) => ({ superseded: false, rendering }),
    });
  }

  start(): void {
    // Comes before sending, so that a refused request has an attempt and a deadline to settle.
    this.#rendering.expect({ isRequested: true });
    const request = {
      ...this.#request,
      documentId: this.#document.id,
      subscriptionId: this.id,
      requestId: this.#requestId,
    };
    try {
      this.#session.link.tell('openView', request);
    } catch (error) {
      // The host has no such view, so it ends without a 'closeView' message.
      this.terminate(error, { type: 'rejected', error });
    }
  }

  on<Name extends keyof ViewEvents>(
    event: Name,
    handler: (value: ViewEvents[Name]) => void,
    options?: WaitOptions,
  ): Unsubscribe {
    const values: { [Each in keyof ViewEvents]: CurrentValue<ViewEvents[Each]> } = {
      status: this.#rendering.status,
      rendered: this.#rendering.value,
    };
    return values[event].subscribe(handler, options);
  }

  read(options?: WaitOptions): Promise<RenderingOutcome> {
    return this.#rendering.read(options);
  }

  update(change: ViewChange): Promise<RenderingOutcome> {
    const requestId = randomUuid();
    try {
      this.#rendering.assertOpen();
      // Sent with the new id before any field changes: if this throws, the old request and its
      // rendering stay valid.
      this.#session.link.tell('updateView', { ...change, subscriptionId: this.id, requestId });
    } catch (error) {
      return failedQuietly(error);
    }
    // Has to come before `#expectAnother`, which drops the abort target.
    this.stopNativeWork();
    this.#requestId = requestId;
    this.#intent = this.#document.intent;
    this.#rendering.supersede();
    // Registered after the earlier callers are superseded, so that this one isn't settled along
    // with them.
    const outcome = this.#rendering.waitForUpdate();
    this.#expectAnother({ isRequested: true });
    return outcome;
  }

  close(): void {
    if (this.#rendering.hasEnded) return;
    // Takes the abort target while the view is still open; closing by itself stops no native work.
    this.stopNativeWork();
    this.#document.views.delete(this.id);
    this.#rendering.close();
    this.#session.link.tell('closeView', { subscriptionId: this.id });
  }

  /** The host is gone, or never had the view. */
  terminate(error: unknown, reason: SettleReason): void {
    if (this.#rendering.hasEnded) return;
    this.#document.views.delete(this.id);
    this.#rendering.terminate(error, reason);
  }

  /** Each evaluation is rendered for the latest request. */
  onEvaluating({ evaluationId, intent }: EvaluatingEvent): void {
    const isFirst = this.#evaluationId === undefined;
    this.#evaluationId = evaluationId;
    // The request waits for the first one, also when it has waited too long. Other inputs are another chance.
    if (isFirst && (this.#rendering.isWanted || intent === this.#intent)) return;
    this.#rendering.supersede();
    // No request was sent for this rendering, so its attempt is recorded only when the host begins
    // it.
    this.#expectAnother({ isRequested: false });
  }

  onRendering(event: RenderingEvent): void {
    if (!this.#isLatest(event)) return;
    // There is no abort target yet; the progress of the native part brings it.
    this.#begun = { operationId: renderOperationId(event) };
    this.#rendering.begin('render', this.#document.facts);
  }

  onProgress({ operationId, phase, detail }: ProgressEvent): void {
    const isLatest = operationId === this.#begun?.operationId;
    if (isLatest) this.#rendering.onProgress(phase);
    // Goes on for older renderings of this view too, as their native work may need stopping.
    if (phase !== 'render' || !detail || !isRenderOf(this.id, operationId)) return;
    const { abortSequence: sequence, abortGeneration: generation } = detail;
    const abortTarget = { sequence, generation };
    // Keeps the target, so that a later update or close can stop this work.
    if (isLatest) this.#begun = { operationId, abortTarget };
    if (isLatest && this.#rendering.isWanted) return;
    // The host has begun it before it heard that nobody waits for it any more. Now it hears nothing.
    const reason = isLatest ? abortReason.timeout : abortReason.superseded;
    this.#session.settings.signalAbort(abortTarget, reason);
  }

  onErrorEvent(event: OperationErrorEvent): void {
    if (event.operationId === this.#begun?.operationId) this.#rendering.onErrorEvent(event);
  }

  async onRendered(event: DeliveredRendering, taken: Promise<RenderedEvent>): Promise<void> {
    // Asked again after the wait: much may have changed while the bytes were taken.
    const isWanted = (): boolean => this.#isLatest(event) && this.#rendering.isWanted;
    if (isWanted()) this.#begun = { operationId: renderOperationId(event) }; // its native part is over
    try {
      // Awaited even when nobody wants the rendering, so that a failure to take the bytes doesn't
      // become an unhandled rejection.
      const rendering = await taken;
      if (isWanted()) this.#rendering.admit(rendering);
    } catch (error) {
      // A failure that belongs to an outdated rendering must not put the current one into 'error'.
      if (isWanted()) this.#rendering.fail(error, { type: 'materialise-failed', error });
    }
  }

  #isLatest(event: RenderingEvent): boolean {
    // Both halves are needed: the same request is rendered again for each evaluation, and one
    // evaluation can serve several requests.
    return event.requestId === this.#requestId && this.#document.isCurrent(event);
  }

  #operation(): HostOperation {
    const operationId = pendingOperationId('view', this.id, this.#evaluationId, this.#requestId);
    return this.#begun ?? { operationId };
  }

  #expectAnother(how: { readonly isRequested: boolean }): void {
    // Cleared first, because `expect` may begin an attempt, which would otherwise be recorded
    // under the old operation's id.
    this.#begun = undefined;
    this.#rendering.value.clear();
    this.#rendering.expect(how);
  }

  stopNativeWork(): void {
    // Undefined before native work is reported and after its rendering has arrived, and then no
    // signal is sent.
    const target = this.#begun?.abortTarget;
    if (target) this.#session.settings.signalAbort(target, abortReason.superseded);
  }
}
