import { z } from 'zod';
import type { SchemaWithDefaults } from '../capabilities.ts';
import type { RuntimeArtifact } from '../content/artifacts.ts';
import type { WorkerLogEntry } from '../kernel-runtime.ts';
import type { ViewInstance } from '../kernel.ts';
import type { OperationFacts } from '../operation-facts.ts';
import { observationMode } from './calls.ts';
import {
  binaryPayload,
  contentRequest,
  failure,
  geometryFile,
  issues,
  jsonObject,
  listOf,
  optional,
  recordOf,
  sourceRevision,
  stage,
} from './values.ts';

// To the host. None is answered; one that is out of date is ignored.

/** The client's count of the inputs that it gave a document; it only grows. */
const intent = z.number();

const open = z.object({
  documentId: z.string(),
  file: geometryFile,
  intent,
  parameters: jsonObject,
  evaluateOptions: jsonObject,
  /** Changes of the files evaluate the document again. */
  watch: z.boolean(),
  stage: optional(stage),
});

const update = z.object({
  documentId: z.string(),
  intent,
  /** A look at other values, such as while a slider moves. The next lasting update starts without them. */
  transient: optional(z.boolean()),
  parameters: optional(jsonObject),
  evaluateOptions: optional(jsonObject),
  stage: optional(stage),
});

const viewInputs = {
  instance: optional(z.string()),
  options: optional(jsonObject),
  content: optional(contentRequest),
};

const openView = z.object({
  documentId: z.string(),
  subscriptionId: z.string(),
  requestId: z.string(),
  /** Without it, the evaluation's preferred view. */
  view: optional(z.string()),
  ...viewInputs,
});

const updateView = z.object({
  subscriptionId: z.string(),
  requestId: z.string(),
  ...viewInputs,
});

const abort = z.object({
  operationId: z.string(),
  /** One of `abortReason`. */
  reason: z.number(),
});

// From the host

/** The evaluation's id is also its sequence in the document abort word. */
const evaluating = z.object({
  documentId: z.string(),
  intent,
  evaluationId: z.string(),
  abortGeneration: optional(z.number()),
});

const offer = {
  id: z.string(),
  title: z.string(),
  mimeType: z.string(),
  options: optional(recordOf<SchemaWithDefaults>()),
};

const viewOffer = z.object({
  ...offer,
  instances: optional(listOf(recordOf<ViewInstance>())),
});

const exportOffer = z.object({ ...offer, extension: z.string() });

const evaluation = {
  documentId: z.string(),
  intent,
  id: z.string(),
  transient: z.boolean(),
  kernelId: optional(z.string()),
  sourceRevision: optional(sourceRevision),
  /** The end of what the model has printed. Whoever reads it with "log" can't tell the models of a host apart. */
  printed: optional(z.string()),
};

const evaluated = z.discriminatedUnion('success', [
  z.object({
    ...evaluation,
    success: z.literal(true),
    issues,
    views: listOf(viewOffer),
    exports: listOf(exportOffer),
  }),
  failure.extend(evaluation),
]);

const rendering = z.object({
  subscriptionId: z.string(),
  requestId: z.string(),
  evaluationId: z.string(),
  intent,
});

const renderedAs = {
  ...rendering.shape,
  transient: z.boolean(),
  sourceRevision: optional(sourceRevision),
};

const rendered = z.discriminatedUnion('success', [
  z.object({
    ...renderedAs,
    success: z.literal(true),
    issues,
    view: z.string(),
    /** Text as it is, bytes on their way; producers may add facts such as a tessellation report. */
    artifact: z.looseObject({
      mimeType: z.string(),
      content: z.union([z.string(), binaryPayload]),
    }),
  }),
  failure.extend({ ...renderedAs, view: optional(z.string()) }),
]);

const progress = z.object({
  documentId: z.string(),
  intent,
  evaluationId: z.string(),
  operationId: z.string(),
  requestId: optional(z.string()),
  /** "queued", then what the operation is doing. */
  phase: z.string(),
  /** Told before the model's code runs, which may never end: a save of these files can mend it. */
  sourceRevision: optional(sourceRevision),
  /** The running native work, as a target of `signalDocumentAbort`. */
  detail: optional(z.object({ abortSequence: z.number(), abortGeneration: optional(z.number()) })),
});

/** The end of an operation that was stopped. */
const errorEvent = z.object({
  scope: z.literal('operation'),
  documentId: z.string(),
  intent,
  evaluationId: z.string(),
  subscriptionId: optional(z.string()),
  requestId: optional(z.string()),
  operationId: z.string(),
  code: z.string(),
  phase: z.string(),
  message: z.string(),
});

const state = z.object({
  state: z.enum(['evaluating', 'ready', 'error']),
  detail: optional(z.string()),
});

export const runtimeNotifications = {
  open,
  update,
  close: z.object({ documentId: z.string() }),
  openView,
  updateView,
  closeView: z.object({ subscriptionId: z.string() }),
  abort,
  binaryMaterialised: z.object({ key: z.string() }),
  observe: z.object({ mode: observationMode }),

  evaluating,
  evaluated,
  rendering,
  rendered,
  progress,
  errorEvent,
  state,
  log: z.object({ entries: listOf(recordOf<WorkerLogEntry>()) }),
  telemetry: recordOf<TelemetryBatch>(),
  operationFacts: z.object({ operationId: z.string(), facts: recordOf<OperationFacts>() }),
};

/** Spans that a host recorded. */
export interface TelemetryBatch {
  readonly origin: TelemetryOrigin;
  readonly spans: readonly TelemetrySpan[];
}

/** The process or worker that recorded them. */
export interface TelemetryOrigin {
  readonly label: string;
  readonly instance: string;
}

export interface TelemetrySpan {
  readonly id: string;
  readonly parentId?: string;
  readonly name: string;
  /** Milliseconds since the epoch. */
  readonly startedAt: number;
  readonly duration: number;
  readonly attributes: Readonly<Record<string, string | number | boolean>>;
}

export type DocumentOpenRequest = z.infer<typeof open>;
export type DocumentUpdate = z.infer<typeof update>;
export type ViewOpenRequest = z.infer<typeof openView>;
export type ViewUpdate = z.infer<typeof updateView>;
export type OperationAbort = z.infer<typeof abort>;
export type EvaluatingEvent = z.infer<typeof evaluating>;
export type EvaluatedEvent = z.infer<typeof evaluated>;
export type ViewOffer = z.infer<typeof viewOffer>;
export type ExportOffer = z.infer<typeof exportOffer>;
export type RenderingEvent = z.infer<typeof rendering>;
export type DeliveredRendering = z.infer<typeof rendered>;
/** A rendering with its bytes at hand: before they are sent, and once they have arrived. */
export type RenderedEvent =
  | (Omit<Extract<DeliveredRendering, { success: true }>, 'artifact'> & {
      readonly artifact: RuntimeArtifact;
    })
  | Extract<DeliveredRendering, { success: false }>;
export type ProgressEvent = z.infer<typeof progress>;
export type OperationErrorEvent = z.infer<typeof errorEvent>;
export type RuntimeState = z.infer<typeof state>;
