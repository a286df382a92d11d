import { OperationAbortedError } from '../../contracts/operation-errors.ts';
import type { DocumentRecord, Evaluation, PendingEvaluation, ViewRecord } from './records.ts';

/** Work on a document that somebody asked for: an evaluation, or a render of one for a view's request. */
export interface Claim {
  readonly document: DocumentRecord;
  readonly intent: number;
  readonly controller: AbortController;
  readonly render?: {
    readonly evaluation: Evaluation;
    readonly view: ViewRecord;
    readonly requestId: string;
  };
}

/**
 * Whether the result would be published. Handlers change the records while the work waits for kernels and
 * files, so this is asked again after each wait.
 */
export function isCurrent({ document, intent, controller, render }: Claim): boolean {
  if (document.closed || document.intent !== intent || controller.signal.aborted) return false;
  if (!render) return true;
  const { evaluation, view, requestId } = render;
  return (
    document.current === evaluation &&
    document.views.get(view.id) === view &&
    view.requestId === requestId
  );
}

/** Ends work that nobody wants any more. Exports may wait for an evaluation that nobody else does. */
export function assertWanted(claim: Claim & { readonly pending?: PendingEvaluation }): void {
  const { document, controller, pending } = claim;
  const isPinned = !document.closed && pending !== undefined && pending.pins > 0;
  if (!isCurrent(claim) && !isPinned) controller.abort(new OperationAbortedError());
  controller.signal.throwIfAborted();
}
