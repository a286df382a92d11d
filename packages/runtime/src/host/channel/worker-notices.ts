/*
 * Turns the worker's events into client notifications, with the log batch, the trailing facts and
 * the binary deliveries put in where order or transfer matters. Log lines and settled operations
 * aren't notified here but handed to `log` and `facts`, which decide when they leave.
 */
import type { NotifyName, TransferEnvelope } from '@zorlen/rpc';
import type { z } from 'zod';
import type { RuntimeDocumentProtocol } from '../../contracts/document-protocol/protocol.ts';
import type { BinaryDeliveries } from './binary-delivery.ts';
import type { LogBatch } from './log-batch.ts';
import { createTelemetryOrigin } from './telemetry-origin.ts';
import type { TrailingFacts } from './trailing-facts.ts';
import type { WorkerEvents } from './worker-events.ts';

type Notifications = RuntimeDocumentProtocol['notifies'];

/** Sends a notification to the client. */
export type Notify = <Name extends NotifyName<RuntimeDocumentProtocol>>(
  name: Name,
  args: z.input<Notifications[Name]> | TransferEnvelope<z.input<Notifications[Name]>>,
) => void;

/** Tells the client what the worker tells. */
export function createWorkerEvents({
  notify,
  log,
  facts,
  deliveries,
}: {
  readonly notify: Notify;
  readonly log: LogBatch;
  readonly facts: TrailingFacts;
  readonly deliveries: BinaryDeliveries;
}): WorkerEvents {
  // Made once, since each call draws a new random id: all spans sent from here share one instance.
  const origin = createTelemetryOrigin();
  return {
    onEvaluating: (event) => notify('evaluating', event),
    onEvaluated(event) {
      // Lines may wait up to 50 ms in the batch. Without this flush, those logged during the
      // evaluation could arrive after its result.
      log.flush();
      notify('evaluated', event);
    },
    onRendering: (event) => notify('rendering', event),
    onRendered(event) {
      log.flush();
      if (!event.success) {
        notify('rendered', event);
        return;
      }
      const { artifact } = event;
      const { content } = artifact;
      // Content that isn't bytes is sent as a string within the plain event, with no transfer
      // list.
      if (!(content instanceof Uint8Array)) {
        notify('rendered', { ...event, artifact: { ...artifact, content: content as string } });
        return;
      }
      const { value, transferables } = deliveries.deliverRendering(content, event);
      // The copied event carries the delivered value in place of the bytes, and the transferables
      // travel beside it in the envelope.
      notify('rendered', {
        value: { ...event, artifact: { ...artifact, content: value } },
        transferables,
      });
    },
    onDocumentProgressUpdate: (event) => notify('progress', event),
    onDocumentError: (event) => notify('errorEvent', event),
    onDocumentStateChanged(state) {
      log.flush(); // the lines before are of another evaluation
      notify('state', state);
    },
    onOperationSettled: facts.settled,
    onLog: log.add,
    onTelemetry(spans) {
      if (spans.length > 0) notify('telemetry', { origin, spans });
    },
  };
}
