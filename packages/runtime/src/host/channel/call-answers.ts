/*
 * Turns each protocol call into work of the session and wraps the outcome in an envelope: the
 * value, and the buffers that are transferred with it. Failures and results without files go out
 * with an empty transfer list. Exported and transcoded files pass through the deliveries, which
 * choose the way for their bytes, while a snapshot carries its bytes in the message itself.
 */
import type { CallName, ChannelPort, TransferEnvelope } from '@zorlen/rpc';
import type { z } from 'zod';
import type { RuntimeDocumentProtocol } from '../../contracts/document-protocol/protocol.ts';
import { transferableBytes, type BinaryDeliveries } from './binary-delivery.ts';
import type { LogBatch } from './log-batch.ts';
import type { WorkerSession } from './worker-session.ts';

type Calls = RuntimeDocumentProtocol['calls'];
type ArgsOf<Call> = Call extends { readonly args: infer Args extends z.ZodType }
  ? z.output<Args>
  : unknown;

/** Answers each call of the runtime document protocol. */
export type CallAnswers = {
  readonly [Name in CallName<RuntimeDocumentProtocol>]: (
    request: ArgsOf<Calls[Name]>,
    signal: AbortSignal,
  ) => Promise<TransferEnvelope<z.input<Calls[Name]['result']>>>;
};

export function createCallAnswers(
  session: WorkerSession,
  {
    deliveries,
    log,
    port,
  }: {
    readonly deliveries: BinaryDeliveries;
    readonly log: LogBatch;
    readonly port: ChannelPort;
  },
): CallAnswers {
  return {
    async initialize(request) {
      // Bound only once the session has accepted the request, so that a refused initialisation
      // leaves the way for bytes as it was.
      const initialized = await session.initialize(request);
      deliveries.bind(request.memoryHandle);
      return withoutBytes(initialized);
    },
    describe: async (request, signal) =>
      withoutBytes(await session.worker.describe(request, signal)),

    async export(request, signal) {
      // Flushes whether the export succeeds or throws, and before its answer is returned.
      const result = await session.worker.exportDocument(request, signal).finally(log.flush);
      if (!result.success) return withoutBytes(result);
      if (result.files.length === 0) {
        throw new Error('Successful document exports require at least one file.');
      }
      const { files, transferables } = deliveries.deliverFiles('export', result.files);
      return { value: { ...result, files }, transferables };
    },

    async snapshotSource(request, signal) {
      const snapshot = await session.worker.snapshotSource(request, signal);
      if (!snapshot.success) return withoutBytes(snapshot);
      // Contents are copied where the port would take their buffers away, so that the worker keeps
      // its own.
      const files = snapshot.data.files.map((file) => ({
        ...file,
        content: transferableBytes(file.content, port),
      }));
      const transferables = files.map(({ content }) => content.buffer);
      return { value: { ...snapshot, data: { files } }, transferables };
    },

    async transcode(request, signal) {
      const result = await session.worker.transcode(request, signal);
      if (!result.success) return withoutBytes(result);
      const { files: data, transferables } = deliveries.deliverFiles('transcode', result.data);
      return { value: { ...result, data }, transferables };
    },

    async dispose() {
      // The session ends first, so that what it logs while ending is flushed before the answer.
      await session.dispose();
      log.flush();
      return withoutBytes(null);
    },
  };
}

function withoutBytes<Value>(value: Value): TransferEnvelope<Value> {
  return { value, transferables: [] };
}
