/*
 * Keeps a record of each open view and renders evaluations for it as announced operations. Opening
 * or updating a view schedules a render at once if its document has a current evaluation;
 * otherwise the record just waits until `scheduleDocumentView` is called for it. Every record is
 * in two maps, that of its document and that of the whole host, and opening and closing have to
 * change both. Results and failures leave as events, not as return values.
 */
import type {
  RenderedEvent,
  RenderingEvent,
  ViewOpenRequest,
  ViewUpdate,
} from '../../contracts/document-protocol/notifications.ts';
import { OperationAbortedError } from '../../contracts/operation-errors.ts';
import { renderOperationId } from '../../contracts/operation-ids.ts';
import type { KernelResult } from '../../contracts/results.ts';
import type { NativeAbortTarget } from '../builds/native-aborts.ts';
import { errorToRuntimeIssues } from '../runtime-issues.ts';
import { isTimeout } from '../stop-reasons.ts';
import { runAnnounced } from './announced-operation.ts';
import { isCurrent } from './currency.ts';
import type { DocumentWork } from './document-work.ts';
import type { Evaluation, ViewRecord } from './records.ts';
import { type RenderClaim, type Rendering, renderView } from './render.ts';

/** The views that clients look at documents through. Each evaluation is rendered for all of them. */
export interface Views {
  handleOpenView(request: ViewOpenRequest): void;
  handleUpdateView(update: ViewUpdate): void;
  handleCloseView(request: { readonly subscriptionId: string }): void;
  scheduleDocumentView(view: ViewRecord, evaluation: Evaluation): void;
}

export function createViews(work: DocumentWork): Views {
  const { state, events } = work;

  const scheduleDocumentView: Views['scheduleDocumentView'] = (view, evaluation) => {
    // The request's id is read once, here. A later update changes `view.requestId`, but the events
    // of this render have to keep naming the request that it was started for.
    const { document, id: subscriptionId, requestId } = view;
    const { id: evaluationId, intent } = evaluation;
    const request = { subscriptionId, requestId, evaluationId, intent };
    const operationId = renderOperationId(request);
    const progress = { documentId: document.id, intent, evaluationId, operationId, requestId };
    const controller = new AbortController();
    const claim = { document, intent, controller, render: { evaluation, view, requestId } };

    const publish = (rendered: KernelResult<Rendering>) => {
      events.onRendered({ ...request, ...resultOf(rendered, claim.render) });
      return rendered;
    };
    const fail = (error: unknown) => {
      // A failure that is no longer current publishes no rendering. A timeout is told below in
      // either case, so a current render that times out gives two events.
      if (isCurrent(claim)) publish({ success: false, issues: errorToRuntimeIssues(error) });
      if (!isTimeout(controller.signal)) return;
      events.onDocumentError({
        ...progress,
        scope: 'operation',
        subscriptionId,
        code: 'OPERATION_TIMEOUT',
        phase: 'render',
        message: 'View rendering timed out.',
      });
    };

    // Both events go out before the operation is handed over, so a client hears of the render
    // before it can hear of its result.
    events.onRendering(request);
    events.onDocumentProgressUpdate({ ...progress, phase: 'queued' });
    const onNativeWork = (detail: NativeAbortTarget) =>
      events.onDocumentProgressUpdate({ ...progress, phase: 'render', detail });
    runAnnounced(work, {
      root: { operation: 'render', operationId, transient: evaluation.transient },
      controller,
      owners: [document, view],
      requestId,
      // A render that returns `success: false` is published here as well. `fail` is for what is
      // thrown.
      run: async () => publish(await renderView(work, claim, onNativeWork)),
      onError: fail,
    });
  };

  return {
    scheduleDocumentView,

    handleOpenView({ documentId, subscriptionId, requestId, view, ...inputs }) {
      const document = state.documents.get(documentId);
      // An id that is already in use keeps its first record, and the second request is dropped
      // without an event, as is one for an unknown document.
      if (!document || state.documentViews.has(subscriptionId)) return;
      const record: ViewRecord = {
        document,
        id: subscriptionId,
        requestId,
        view,
        instance: inputs.instance,
        options: inputs.options ?? {},
        content: inputs.content,
        operations: new Set(),
      };
      document.views.set(subscriptionId, record);
      state.documentViews.set(subscriptionId, record);
      if (document.current) scheduleDocumentView(record, document.current);
    },

    handleUpdateView({ subscriptionId, requestId, instance, options, content }) {
      const view = state.documentViews.get(subscriptionId);
      if (!view) return;
      // Set before scheduling, which takes the id from the record.
      view.requestId = requestId;
      // What an update leaves out stays as it was: one with only `options` keeps the instance and
      // the content. So leaving a field out can't clear it.
      view.instance = instance ?? view.instance;
      view.options = options ?? view.options;
      view.content = content ?? view.content;
      if (view.document.current) scheduleDocumentView(view, view.document.current);
    },

    handleCloseView({ subscriptionId }) {
      const view = state.documentViews.get(subscriptionId);
      if (!view) return;
      state.documentViews.delete(subscriptionId);
      view.document.views.delete(subscriptionId);
      // The view is out of both maps by now, so nothing that the aborts set off can find it by its
      // id. Other views of the document go on.
      for (const controller of view.operations) controller.abort(new OperationAbortedError());
    },
  };
}

function resultOf(
  rendered: KernelResult<Rendering>,
  { evaluation, view }: RenderClaim['render'],
): WithoutRequest<RenderedEvent> {
  const { transient, result } = evaluation;
  const { sourceRevision } = result;
  // The issues are those of the rendering, the revision is that of the evaluation. A missing
  // revision leaves its key out instead of setting it to undefined.
  const shared = { transient, issues: rendered.issues, ...(sourceRevision && { sourceRevision }) };
  return rendered.success
    ? { ...shared, success: true, ...rendered.data }
    : { ...shared, success: false, ...(view.view !== undefined && { view: view.view }) };
}

/**
 * The condition is met by every type and is there to spread `Omit` over a union. A plain `Omit`
 * would merge the variants for success and failure into one type with just their common keys.
 */
type WithoutRequest<Event> = Event extends unknown ? Omit<Event, keyof RenderingEvent> : never;
