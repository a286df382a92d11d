/*
 * Builds the client's operations from the method names in the protocol: each plain call has its
 * write arguments copied and its long-call options split off, then goes out timed through `send`.
 * Three operations are written out because they need more: `apply` converts entries and receipts,
 * `writeFileStream` sends its source in parts, and `readFileStream` joins ranges while checking
 * that the file stays the same.
 */
import { randomUuid } from '@zorlen/core';
import type { BridgeCall, BridgeCallOptions } from '@zorlen/rpc';
import type { ChangesetReceipt, ReadRange } from '@zorlen/types';
import { refusal } from '../../errors.ts';
import { tellingWhetherApplied } from '../../wire/application-state.ts';
import { rangeStream } from '../../wire/range-stream.ts';
import { fromWireReceipt, type WireReceipt } from '../../wire/receipts.ts';
import { sendStream } from '../../wire/uploads.ts';
import type { FileSystemBridgeCalls } from '../calls.ts';
import { splitLongCall, type PreparedCall } from '../long-calls.ts';
import { fileSystemBridgeProtocol } from '../protocol.ts';
import { prepareApplyCall } from './apply-call.ts';
import { timeFileSystemBridgeCall } from './slow-calls.ts';
import { cloneWriteArgsForTransfer } from './write-transfer.ts';

export interface RemoteCalls extends FileSystemBridgeCalls {
  /** Fails when the file changes meanwhile: its parts would not belong together. */
  readFileStream(path: string, range?: ReadRange): ReadableStream<Uint8Array>;
}

/** Every call of the protocol as an operation that is done at the other end of one connection. */
export function remoteCalls(bridge: BridgeCall): RemoteCalls {
  const connectionId = randomUuid();
  const send = (method: string, { args, longCall }: PreparedCall): Promise<unknown> =>
    timeFileSystemBridgeCall(connectionId, method, () =>
      bridge.call(method, args, longCall as BridgeCallOptions),
    );
  const plainCalls = Object.keys(fileSystemBridgeProtocol.calls).map((method) => [
    method,
    async (...args: unknown[]) => {
      // The method is async, so a throw while the arguments are prepared also reaches the caller
      // as a rejected promise.
      const answer = send(method, splitLongCall(method, cloneWriteArgsForTransfer(method, args)));
      return changes.has(method) ? tellingWhetherApplied(answer) : answer;
    },
  ]);
  const calls = Object.fromEntries(plainCalls) as FileSystemBridgeCalls;

  // Sends its arguments as they are, without copying or splitting, and drops the answer.
  const call = async (method: string, ...args: unknown[]) => void (await send(method, { args }));

  return {
    ...calls,
    // Must stay below the spread, so that it wins over a plain call of the same name.
    async apply(changeset, options) {
      const prepared = await prepareApplyCall([changeset, options]);
      const receipt = await tellingWhetherApplied(send('apply', prepared));
      const { entries, ...summary } = receipt as WireChangesetReceipt;
      return { ...summary, entries: entries.map(fromWireReceipt) };
    },
    writeFileStream: (path, source) =>
      sendStream(source, {
        // Only the write tells whether it was applied; the parts of the upload are merely sent.
        write: (upload) => tellingWhetherApplied(call('writeFileStream', path, upload)),
        send: (upload, part) => call('sendUpload', upload, part),
      }),
    readFileStream(path, { position, length, signal } = {}) {
      const aborting = signal && { signal };
      const lastChange = async () => (await calls.stat(path)).mtimeMs;
      let begun: number | undefined;
      return rangeStream(
        async (from, wanted) => {
          // Taken once, before the first part, and compared after each part. If it was 100 and is
          // 105 after a read, that part is dropped and the stream fails with ESTALE. Comparing
          // before the read instead would miss a change made during it.
          begun ??= await lastChange();
          const bytes = await calls.readRange(path, {
            position: from,
            length: wanted,
            ...aborting,
          });
          if ((await lastChange()) === begun) return bytes;
          throw refusal('ESTALE', 'the file changed while it was read', path);
        },
        { offset: position, length, signal },
      );
    },
  };
}

/**
 * Plain calls that tell whether they were applied. `apply` and `writeFileStream` are absent
 * because they wrap their own promises. A new call that changes files has to be added by hand: the
 * type checks only that a name exists.
 */
const changes: ReadonlySet<string> = new Set<keyof FileSystemBridgeCalls>([
  'appendFile',
  'appendFileFenced',
  'commitPendingProjectDirectory',
  'deleteFileChecked',
  'mkdir',
  'rename',
  'rmdir',
  'unlink',
  'writeFile',
  'writeFileChecked',
  'writeFiles',
]);

interface WireChangesetReceipt extends Omit<ChangesetReceipt, 'entries'> {
  readonly entries: readonly WireReceipt[];
}
