/*
 * Carries out the export of an open document. A call pins the lasting evaluation, waits for it,
 * and then queues its work in the lane, where the plan is made, the build materialized and the
 * kernel's export run inside its middleware, with a conversion after it if the plan has one. One
 * abort controller joins the caller's signal with the registered operation, and the finally block
 * undoes the registrations however the call ends. Reported failures come back as results, while an
 * abort or a document that isn't open rejects.
 */
import { onAbort, untilAborted, type JsonObject } from '@zorlen/core';
import type { Dependency } from '../../contracts/dependencies.ts';
import type {
  DocumentExportRequest,
  DocumentExportResult,
} from '../../contracts/document-protocol/calls.ts';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { KernelExportRequest } from '../../contracts/kernel.ts';
import {
  createKernelSuccess,
  type ExportFile,
  type KernelResult,
} from '../../contracts/results.ts';
import { wrapWithMiddleware } from '../../middleware/chain.ts';
import type { NativeAbortTarget } from '../builds/native-aborts.ts';
import { createChain } from '../middleware-chain.ts';
import { withModelFaults } from '../runtime-issues.ts';
import type { DocumentWork } from './document-work.ts';
import { enterOperation } from './enter-operation.ts';
import type { Evaluations } from './evaluate.ts';
import { type ExportPlan, planExport } from './export-plan.ts';
import { pinLastingEvaluation } from './pinned-evaluations.ts';
import type { DocumentRecord, Evaluation } from './records.ts';

export type ExportDocument = (
  request: DocumentExportRequest,
  signal?: AbortSignal,
) => Promise<DocumentExportResult>;

/**
 * What one queued export works on. The evaluation is fixed when the work is queued, so later
 * changes to the document don't swap it.
 */
interface RunningExport {
  readonly document: DocumentRecord;
  readonly evaluation: Evaluation;
  readonly request: DocumentExportRequest;
  readonly controller: AbortController;
}

/** Exports documents as they lastingly are, whatever is looked at or changed in the meantime. */
export function createExports(
  work: DocumentWork,
  { scheduleDocumentEvaluation }: Evaluations,
): ExportDocument {
  const { state, lane } = work;

  return async (request, callSignal) => {
    const { documentId, operationId } = request;
    const document = state.documents.get(documentId);
    // This comes before anything is registered or pinned, so there is nothing to undo when it
    // throws.
    if (!document) throw new Error(`Document ${documentId} is not open.`);

    // The operation needs a controller of its own, because the caller's signal is optional and
    // can't be aborted from here.
    const controller = new AbortController();
    const { signal } = controller;
    const forgetCall = onAbort(callSignal, (reason) => controller.abort(reason));
    const leave = enterOperation(state, controller, { names: [operationId], owners: [document] });
    const pin = pinLastingEvaluation(state, document, () => {
      // The committed inputs have to be put back before scheduling. Otherwise values that are only
      // being tried could end up in the exported files.
      document.inputs = document.committedInputs;
      scheduleDocumentEvaluation(document);
    });
    try {
      // Waiting happens before the lane is entered, so the export holds no turn there while its
      // evaluation is still to come.
      const evaluation = await untilAborted(pin.evaluation, signal);
      return await lane.enqueueOperation(
        () => exportEvaluation(work, { document, evaluation, request, controller }),
        signal,
        { operation: 'export', operationId },
      );
    } finally {
      // The pin has to go before the lane tidies, or the evaluation would still count as wanted.
      // Tidying isn't awaited, so it doesn't delay the result.
      pin.release();
      void lane.tidy(); // the evaluation may have been kept for this export alone
      leave();
      forgetCall();
    }
  };
}

async function exportEvaluation(
  work: DocumentWork,
  { document, evaluation, request, controller }: RunningExport,
): Promise<DocumentExportResult> {
  const { signal } = controller;
  // The call may have been aborted while its work stood in the queue.
  signal.throwIfAborted();
  const { artifact, result } = evaluation;
  // Without an artifact there is nothing to plan from, so the issues of the evaluation become
  // those of the export.
  if (!artifact) return { success: false, issues: result.issues };
  const plan = planExport(work, artifact, request);
  if (!plan.success) return plan;

  const { aborts, events, services } = work;
  const runtime = services.createRuntime();
  // Puts the handler together but doesn't run the kernel; that happens below, once the build has a
  // handle.
  const exportFiles = prepareExport(work, plan, runtime);
  const onBegin = (detail: NativeAbortTarget) =>
    events.onDocumentProgressUpdate({
      documentId: document.id,
      intent: evaluation.intent,
      evaluationId: evaluation.id,
      operationId: request.operationId,
      phase: 'export',
      detail,
    });
  const operation = { sequence: aborts.nextSequence(), controller, onBegin };
  const exported = await aborts.run(operation, async () => {
    // The plan names a build, and the kernel needs a live handle to it. A build that fails is
    // returned in place of files, and an abort during the build keeps the export from starting.
    const built = await work.handles.materialize(plan.build, runtime);
    signal.throwIfAborted();
    return built.success ? exportFiles({ ...plan.input, handle: built.handle }) : built;
  });
  // An abort wins over a result that is already there: files finished after it are not handed out.
  signal.throwIfAborted();
  if (!exported.success) return exported;
  // The revision is that of the pinned evaluation, not of the files as they are now. If there is
  // none, the property is absent, not undefined.
  const { sourceRevision } = result;
  return {
    success: true,
    exportId: plan.input.exportId,
    files: exported.data,
    issues: exported.issues,
    ...(sourceRevision && { sourceRevision }),
  };
}

type ExportHandler = (input: KernelExportRequest) => Promise<KernelResult<readonly ExportFile[]>>;

/** The kernel's export, then the conversion, and middleware around both. */
function prepareExport(
  work: DocumentWork,
  { build: { owner, sources }, input: { exportId, options }, conversion, middleware }: ExportPlan,
  runtime: KernelRuntime,
): ExportHandler {
  // Both chains get the same list: the sources of the build, and the export with its admitted
  // options.
  const dependencies: readonly Dependency[] = [
    ...sources,
    { type: 'export', exportId, options: options as JsonObject },
  ];
  const exportByKernel: ExportHandler = (input) =>
    withModelFaults(async () => {
      // The kernel is started inside `withModelFaults`, so a fault while starting is treated like
      // one of the export itself.
      const { operations, context } = await work.registry.startedKernel(owner, runtime);
      const { files, issues } = await operations.export(input, runtime, context);
      return createKernelSuccess(files, issues);
    });
  const sourceChain = createChain(work, middleware.source, runtime, dependencies);
  // The handlers nest from the inside out: the kernel's export, its source middleware, the
  // conversion, the outer middleware. Without a conversion the source chain is empty, and the
  // outer one holds the middleware.
  const exportSource = wrapWithMiddleware('wrapExport', exportByKernel, sourceChain);
  const exportAndConvert: ExportHandler = async (input) => {
    const exported = await exportSource(input);
    if (!exported.success || !conversion) return exported;
    // Conversion is a second piece of work, so an abort that came during the export stops it here.
    runtime.signal.throwIfAborted();
    const request = { ...conversion, files: exported.data };
    const converted = await work.transcoding.transcodeInLane(request);
    // The kernel's issues stay in front of those of the conversion. Since `converted` is spread
    // first, a failed conversion remains a failure and still shows what the kernel had to say.
    return { ...converted, issues: [...exported.issues, ...converted.issues] };
  };
  const outerChain = createChain(work, middleware.outer, runtime, dependencies);
  return wrapWithMiddleware('wrapExport', exportAndConvert, outerChain);
}
