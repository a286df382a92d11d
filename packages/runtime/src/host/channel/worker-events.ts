import type {
  EvaluatedEvent,
  EvaluatingEvent,
  OperationErrorEvent,
  ProgressEvent,
  RenderedEvent,
  RenderingEvent,
  RuntimeState,
  TelemetrySpan,
} from '../../contracts/document-protocol/notifications.ts';
import type { WorkerLogEntry } from '../../contracts/kernel-runtime.ts';
import type { Observation } from '../../observation/observe-heap.ts';
import type { OperationSettlement } from '../lane/operations.ts';

/** What the worker tells; the dispatcher turns it into messages for the client. */
export interface WorkerEvents {
  onEvaluating(event: EvaluatingEvent): void;
  onEvaluated(event: EvaluatedEvent): void;
  onRendering(event: RenderingEvent): void;
  onRendered(event: RenderedEvent): void;
  onDocumentProgressUpdate(event: ProgressEvent): void;
  onDocumentError(event: OperationErrorEvent): void;
  onDocumentStateChanged(state: RuntimeState): void;
  /** The observation is there when operations are observed; it follows the operation's answer. */
  onOperationSettled(settlement: OperationSettlement, observation?: Observation): void;
  onLog(entry: WorkerLogEntry): void;
  onTelemetry(spans: readonly TelemetrySpan[]): void;
}
