/*
 * Keeps the records of open documents in step with the client's notifications, and schedules an
 * evaluation for an opening and for an update that is newer than the record. Intent numbers decide
 * what is newer. A record carries its latest inputs next to the last lasting ones, so a transient
 * look can be left behind. Closing marks the record and aborts its operations, and work that is
 * still waiting finds this out when it next asks whether it is current.
 */
import type {
  DocumentOpenRequest,
  DocumentUpdate,
  OperationAbort,
} from '../../contracts/document-protocol/notifications.ts';
import { OperationAbortedError } from '../../contracts/operation-errors.ts';
import type { OperationLane } from '../lane/lane.ts';
import { canonicalGeometryFile } from '../sources/geometry-file.ts';
import type { WorkerState } from '../state.ts';
import { stopErrorOf } from '../stop-reasons.ts';
import type { Evaluations } from './evaluate.ts';
import type { DocumentRecord } from './records.ts';

/** The models that the client has open. Handlers change records and schedule work, and wait for nothing. */
export interface Documents {
  handleOpenDocument(request: DocumentOpenRequest): void;
  handleUpdateDocument(update: DocumentUpdate): void;
  handleCloseDocument(request: { readonly documentId: string }): void;
  handleOperationAbort(abort: OperationAbort): void;
  closeAll(): void;
}

export function createDocuments(
  state: WorkerState,
  lane: Pick<OperationLane, 'tidy'>,
  { scheduleDocumentEvaluation }: Evaluations,
): Documents {
  const close = (document: DocumentRecord): void => {
    // Set before anything is aborted: `assertWanted` then ends the work even if an export has
    // pinned it.
    document.closed = true;
    state.documents.delete(document.id);
    for (const id of document.views.keys()) state.documentViews.delete(id);
    document.views.clear();
    // Replaced and not cleared, because published evaluations hold the old map as their `files`.
    document.watchPaths = new Map();
    const closed = new OperationAbortedError(undefined, `Document ${document.id} closed.`);
    // Whoever waits for the lasting evaluation hears of the closing at once. If the promise has
    // already settled, this does nothing.
    document.pendingCommitted?.completion.reject(closed);
    for (const controller of document.operations) controller.abort(closed);
  };

  return {
    handleOpenDocument({ documentId, file, intent, parameters, evaluateOptions, watch, stage }) {
      if (state.documents.has(documentId)) {
        throw new Error(`Document ${documentId} is already open.`);
      }
      const canonical = canonicalGeometryFile(file);
      const inputs = { parameters, evaluateOptions };
      const document: DocumentRecord = {
        id: documentId,
        file: canonical,
        intent,
        inputs,
        committedInputs: inputs,
        watch,
        closed: false,
        views: new Map(),
        operations: new Set(),
        watchPaths: new Map(),
        current: undefined,
        committed: undefined,
        pending: undefined,
        pendingCommitted: undefined,
      };
      state.documents.set(documentId, document);
      scheduleDocumentEvaluation(document, { stage });
    },

    handleUpdateDocument({ documentId, intent, transient = false, stage, ...change }) {
      const document = state.documents.get(documentId);
      // With the record at intent 4, an update of 4 or 3 is dropped whole, including its staged
      // files. Updates to unknown documents are ignored.
      if (!document || intent <= document.intent) return;
      document.intent = intent;
      // A lasting update starts from lasting values, whatever was looked at in between.
      const base = transient ? document.inputs : document.committedInputs;
      // A given field replaces the old value as a whole, without merging. After a lasting scale of
      // 2 and a transient 5, a change of options alone keeps 5 if it is transient and returns to 2
      // if it is lasting.
      document.inputs = {
        parameters: change.parameters ?? base.parameters,
        evaluateOptions: change.evaluateOptions ?? base.evaluateOptions,
      };
      if (!transient) document.committedInputs = document.inputs;
      // Without any change, it is asked for what is on disk at this moment.
      const trustsWatch = (stage ?? change.parameters ?? change.evaluateOptions) !== undefined;
      scheduleDocumentEvaluation(document, { transient, stage, trustsWatch });
    },

    handleCloseDocument({ documentId }) {
      const document = state.documents.get(documentId);
      if (!document) return;
      close(document);
      void lane.tidy();
    },

    handleOperationAbort({ operationId, reason }) {
      // An operation that has answered is no longer listed under its name, so a late abort has no
      // effect.
      state.documentOperations.get(operationId)?.abort(stopErrorOf(reason));
    },

    closeAll() {
      // Closing deletes from the map that is being walked, which a JavaScript `Map` allows without
      // skipping entries.
      for (const document of state.documents.values()) close(document);
    },
  };
}
