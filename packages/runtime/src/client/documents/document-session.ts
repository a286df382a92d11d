import { after } from '@zorlen/core';
import type { CapabilityRoute } from '../../contracts/capabilities.ts';
import {
  abortReason,
  type AbortReason,
  type DocumentAbortTarget,
} from '../../contracts/document-abort.ts';
import type { DescribeResult } from '../../contracts/document-protocol/calls.ts';
import type { DeliveredRendering } from '../../contracts/document-protocol/notifications.ts';
import type { GeometryFile } from '../../contracts/document-protocol/values.ts';
import { evaluateOperationId, renderOperationId } from '../../contracts/operation-ids.ts';
import type { OperationWatch } from '../observed-call.ts';
import type { SettleReason } from '../operations/operation-outcome.ts';
import { isPendingOperationId } from '../operations/pending-operation-ids.ts';
import type { RuntimeChannel, TakeBytes } from '../transports/runtime-transport.ts';
import { HostLink } from './host-link.ts';
import { OpenDocument, type DocumentInput } from './open-document.ts';
import type { OpenView } from './open-view.ts';
import { takeRendering } from './rendering.ts';
import type { RuntimeDocument } from './runtime-document.ts';

/** What the documents need of their client. */
export interface SessionSettings extends OperationWatch {
  /** The host, which does one thing after the other, has come to another evaluation or ended something. */
  onAdvance(): void;
  /** Milliseconds, 0 for none; read at every deadline. */
  operationTimeout(): number;
  /** Stops native work, which reads no messages, if the host shares memory with this process. */
  signalAbort(
    target: DocumentAbortTarget,
    reason: Exclude<AbortReason, typeof abortReason.cancelled>,
  ): void;
  readonly takeBytes: TakeBytes;
  describe(file: GeometryFile, signal: AbortSignal): Promise<DescribeResult>;
  entryFormat(filename: string): string | undefined;
  exportRoute(target: string): CapabilityRoute | undefined;
}

/** An operation as far as the host has begun it. */
export interface HostOperation {
  /** The operation's name on the host, or a pending one. */
  readonly operationId: string;
  /** Native work, which only shared memory can stop. */
  readonly abortTarget?: DocumentAbortTarget | undefined;
}

/** The documents that one client has open on its host. */
export class DocumentSession {
  readonly settings: SessionSettings;
  readonly link = new HostLink();
  readonly #documents = new Map<string, OpenDocument>();

  constructor(settings: SessionSettings) {
    this.settings = settings;
  }

  /** Starts the documents that are open already. */
  connect(channel: RuntimeChannel): void {
    this.#reportAnswers(channel); // first: an answer is late only if nobody waited when it came
    this.#routeEvents(channel);
    this.link.connect(channel);
  }

  /** The document closes when the signal aborts. */
  open(input: DocumentInput, signal?: AbortSignal): RuntimeDocument {
    const document = new OpenDocument(this, input);
    this.#documents.set(document.id, document);
    document.start(signal);
    return document;
  }

  forget(document: OpenDocument): void {
    this.#documents.delete(document.id);
  }

  /** The host is gone, or never came: everybody who waits hears why. */
  terminate(error: unknown, reason: SettleReason): void {
    this.link.clear();
    // A copy: whoever hears of it may open the model again.
    for (const document of Array.from(this.#documents.values())) document.terminate(error, reason);
  }

  /** Time counts from when the host is there. The answer calls the deadline off. */
  armDeadline(operation: () => HostOperation, onExpired: () => void): () => void {
    let isWanted = true;
    let disarm: (() => void) | undefined;
    this.link.whenConnected(() => {
      const timeout = this.settings.operationTimeout();
      if (!isWanted || timeout === 0) return;
      disarm = after(timeout, () => {
        const overdue = operation(); // another may take its place when its caller hears of it
        onExpired();
        this.stopOverdue(overdue);
      });
    });
    return () => {
      isWanted = false;
      disarm?.();
    };
  }

  stopOverdue({ operationId, abortTarget }: HostOperation): void {
    const reason = abortReason.timeout;
    if (abortTarget) this.settings.signalAbort(abortTarget, reason);
    if (!isPendingOperationId(operationId)) this.link.tell('abort', { operationId, reason });
    this.settings.onTimeout(operationId);
  }

  #reportAnswers(channel: RuntimeChannel): void {
    const { onAdvance, onTerminal } = this.settings;
    for (const name of ['evaluating', 'evaluated', 'rendered', 'errorEvent'] as const) {
      channel.onNotify(name, onAdvance);
    }
    channel.onNotify('evaluated', ({ documentId, id }) =>
      onTerminal(evaluateOperationId(documentId, id)),
    );
    channel.onNotify('rendered', (event) => onTerminal(renderOperationId(event)));
    channel.onNotify('errorEvent', ({ operationId }) => onTerminal(operationId));
  }

  #routeEvents(channel: RuntimeChannel): void {
    const documentOf = ({ documentId }: { readonly documentId: string }) =>
      this.#documents.get(documentId);
    channel.onNotify('evaluating', (event) => documentOf(event)?.onEvaluating(event));
    channel.onNotify('evaluated', (event) => documentOf(event)?.onEvaluated(event));
    channel.onNotify('progress', (event) => documentOf(event)?.onProgress(event));
    channel.onNotify('errorEvent', (event) => documentOf(event)?.onErrorEvent(event));
    channel.onNotify('rendering', (event) =>
      this.#viewOf(event.subscriptionId)?.onRendering(event),
    );
    channel.onNotify('rendered', (event) => this.#onRendered(event));
  }

  /** The bytes are taken whether or not anyone wants them, so that the host can release them. */
  #onRendered(event: DeliveredRendering): void {
    const rendering = takeRendering(event, this.settings.takeBytes);
    rendering.catch(() => undefined); // the view tells, if there still is one
    void this.#viewOf(event.subscriptionId)?.onRendered(event, rendering);
  }

  #viewOf(subscriptionId: string): OpenView | undefined {
    for (const { views } of this.#documents.values()) {
      const view = views.get(subscriptionId);
      if (view) return view;
    }
    return undefined;
  }
}
