/*
 * Runs the exports of one document and lets each caller wait for its files. An export is entered
 * in a map and its request sent, then the caller waits on a promise that is settled by the
 * exchange with the host, by giving up, or by the end of the session. Whichever comes first
 * decides the outcome and removes the entry. The exchange itself goes on after the caller has
 * left, so the files are still taken.
 */
import { onAbort, randomUuid } from '@zorlen/core';
import { abortReason, type DocumentAbortTarget } from '../../contracts/document-abort.ts';
import type {
  DeliveredDocumentExport,
  DocumentExportRequest,
  DocumentExportResult,
} from '../../contracts/document-protocol/calls.ts';
import type { ProgressEvent } from '../../contracts/document-protocol/notifications.ts';
import { OperationAbortedError } from '../../contracts/operation-errors.ts';
import type { SettleReason } from '../operations/operation-outcome.ts';
import type { ClientOperationAttempt } from '../operations/operation-record.ts';
import { takeFiles } from '../taken-files.ts';
import type { DocumentSession } from './document-session.ts';
import type { OpenDocument } from './open-document.ts';
import type { ExportOptions } from './runtime-document.ts';

interface RunningExport {
  readonly operationId: string;
  /**
   * The observer may give no attempt, and settling accepts that.
   */
  readonly attempt: ClientOperationAttempt | undefined;
  /**
   * Settled at most once in effect: an answer that comes after the caller gave up no longer
   * changes what the caller got.
   */
  readonly result: PromiseWithResolvers<DocumentExportResult>;
  /** Native work, once the host has begun it: only shared memory can stop that. */
  abortTarget?: DocumentAbortTarget;
}

/** The exports of one document that somebody waits for. */
export class DocumentExports {
  readonly #session: DocumentSession;
  readonly #document: OpenDocument;
  readonly #running = new Map<string, RunningExport>();

  constructor(session: DocumentSession, document: OpenDocument) {
    this.#session = session;
    this.#document = document;
  }

  async run(target: string, { signal, ...request }: ExportOptions): Promise<DocumentExportResult> {
    // Checked before anything is registered or sent, so an aborted request leaves no trace on the
    // host.
    if (signal?.aborted) throw new OperationAbortedError();
    const running = this.#begin(target);
    const { operationId } = running;
    // Not awaited, because its outcome arrives through the result promise. That lets an abort
    // release the caller while the host is still working.
    void this.#exchange(running, {
      ...request,
      operationId,
      documentId: this.#document.id,
      target,
    });
    const forgetSignal = onAbort(signal, () => {
      const error = new OperationAbortedError();
      this.#abandon(running, { type: 'rejected', error });
    });
    try {
      return await running.result.promise;
    } finally {
      // The signal can outlive the export. If the listener stayed, a later abort would send the
      // host an abort for a finished operation.
      forgetSignal();
    }
  }

  get areRunning(): boolean {
    return this.#running.size > 0;
  }

  onProgress({ operationId, detail }: ProgressEvent): void {
    // Progress of exports that have ended is ignored. For a running one, the latest detail
    // replaces the earlier abort target.
    const running = this.#running.get(operationId);
    if (running && detail) {
      running.abortTarget = {
        sequence: detail.abortSequence,
        generation: detail.abortGeneration,
      };
    }
  }

  /** The document closes. */
  abandonAll(): void {
    // Entries are deleted during this loop, which a Map's iterator allows without skipping the
    // rest.
    for (const running of this.#running.values()) this.#abandon(running, { type: 'closed' });
  }

  /**
   * Unlike giving up, this sends no abort, since it is meant for a host that no longer answers.
   */
  terminate(error: unknown, reason: SettleReason): void {
    for (const running of this.#running.values()) this.#fail(running, error, reason);
  }

  #begin(target: string): RunningExport {
    const { observer, exportRoute } = this.#session.settings;
    const operationId = `export:${randomUuid()}`;
    // No route is found before the host's manifest is there. The record then names the target
    // itself as the format and leaves source format and plugin undefined.
    const route = exportRoute(target);
    const attempt = observer.begin({
      ...this.#document.facts,
      operation: 'export',
      operationId,
      format: route?.targetFormat ?? target,
      sourceFormat: route?.sourceFormat,
      plugin: route?.transcoderId,
    });
    const running = { operationId, attempt, result: Promise.withResolvers<DocumentExportResult>() };
    this.#running.set(operationId, running);
    return running;
  }

  /** Goes on when nobody waits any more, since the host keeps the files until they are taken. */
  async #exchange(running: RunningExport, request: DocumentExportRequest): Promise<void> {
    const { link, settings } = this.#session;
    let answer: DeliveredDocumentExport;
    try {
      answer = await link.call('export', request);
    } catch (error) {
      this.#fail(running, error, { type: 'rejected', error });
      return;
    } finally {
      // Runs after an answer and after a failed call alike, even if the caller has left, so the
      // recovery stops expecting this operation. It does not wait for the files to be taken.
      settings.onTerminal(running.operationId);
    }
    try {
      const result = await this.#take(answer);
      // Removed before the promise resolves, so a caller that continues no longer sees this export
      // counted as running.
      this.#running.delete(running.operationId);
      settings.observer.settle(running.attempt, { type: 'result', result });
      running.result.resolve(result);
    } catch (error) {
      this.#fail(running, error, { type: 'materialise-failed', error });
    }
  }

  async #take(answer: DeliveredDocumentExport): Promise<DocumentExportResult> {
    // A refusal by the host is a regular result and resolves the promise. A success without files
    // throws below and is recorded as 'materialise-failed'.
    if (!answer.success) return answer;
    const files = await takeFiles(answer.files, this.#session.settings.takeBytes);
    if (files.length === 0) throw new Error('Export payload was not materialised.');
    return { ...answer, files };
  }

  #abandon(running: RunningExport, reason: SettleReason): void {
    const { operationId, abortTarget } = running;
    // Native work reads no messages, so it is stopped through shared memory, and the message below
    // cancels the operation by its id. The reasons differ because signalAbort does not accept the
    // cancelled one.
    if (abortTarget) this.#session.settings.signalAbort(abortTarget, abortReason.superseded);
    this.#fail(running, new OperationAbortedError(), reason);
    this.#session.link.tell('abort', { operationId, reason: abortReason.cancelled });
  }

  #fail(running: RunningExport, error: unknown, reason: SettleReason): void {
    this.#running.delete(running.operationId);
    this.#session.settings.observer.settle(running.attempt, reason);
    running.result.reject(error);
  }
}
