/*
 * Makes a channel to another process look like a local set of file operations. The methods are
 * generated from the protocol's `calls`; their arguments are first readied for transfer, then
 * split into what is sent and what stays with the caller, and the call is sent under a timer. A
 * few operations are replaced by versions that need more: checked writes, `apply`, and streams
 * built from range reads. Watches bypass this path and start directly on the bridge. `ready` and
 * `hello` share one variable, which is filled when the far side has greeted.
 */
import { randomUuid } from '@zorlen/core';
import {
  createBridgeCall,
  createChannelClient,
  type BridgeCallOptions,
  type ChannelClient,
  type ChannelPort,
} from '@zorlen/rpc';
import type {
  ChangesetReceipt,
  ChangeSetWatchRequest,
  ReadRange,
  WatchChangeSet,
  WatchEvent,
  WatchHandle,
  WatchRequest,
} from '@zorlen/types';
import { tellingWhetherApplied } from './application-state.ts';
import { prepareApplyCall } from './apply-call.ts';
import type { FileSystemBridgeCalls } from './calls.ts';
import { eventChannel, type EventChannel } from './event-channel.ts';
import { splitLongCall, type PreparedCall } from './long-calls.ts';
import { fileSystemBridgeProtocol, type FileSystemBridgeHello } from './protocol.ts';
import { rangeStream } from './range-stream.ts';
import { timeFileSystemBridgeCall } from './slow-calls.ts';
import { cloneWriteArgsForTransfer } from './write-transfer.ts';

/** A project's files in another process. Failures arrive with their message, name, code and metadata. */
export interface FileSystemBridge extends FileSystemBridgeCalls {
  /** Settles once the far side's hello was accepted. */
  readonly ready: Promise<void>;
  /** Throws before `ready`. */
  readonly hello: { readonly payload: FileSystemBridgeHello };
  readFileStream(path: string, range?: ReadRange): ReadableStream<Uint8Array>;
  watchReady(request: WatchRequest, handler: (event: WatchEvent) => void): WatchHandle;
  watchChangeSets(
    request: ChangeSetWatchRequest,
    handler: (set: WatchChangeSet) => void,
  ): WatchHandle;
  /** Serves any number of watches by one of the whole root; see `watchByChangeSets`. */
  readonly eventChannel: EventChannel;
  /** Closes the connection. Pending calls fail. */
  dispose(): void;
}

/** Milliseconds without a sign of life. A far side that is gone is noticed at once, by its port. */
const livenessTimeout = 30_000;

/**
 * Opens the channel itself, with the protocol's schemas and the liveness timeout, and leaves the
 * rest to the function below.
 */
export function createFileSystemBridgeProxy({
  port,
}: {
  readonly port: ChannelPort;
}): FileSystemBridge {
  const protocolSchemas = fileSystemBridgeProtocol;
  const client = createChannelClient({ port, protocolSchemas, livenessTimeout });
  return createTransferredFileSystemBridgeProxy({ client });
}

/** The bridge over a channel that somebody has opened already. */
export function createTransferredFileSystemBridgeProxy({
  client,
}: {
  readonly client: ChannelClient<typeof fileSystemBridgeProtocol>;
}): FileSystemBridge {
  const connectionId = randomUuid();
  const bridge = createBridgeCall(client as ChannelClient);
  // Stays undefined until the greeting succeeds, and for good if it fails.
  let hello: FileSystemBridgeHello | undefined;
  let isDisposed = false;

  // The assignment is part of the promise, so whoever has awaited `ready` can read `hello` without
  // it throwing.
  const greet = async () => {
    hello = await client.ready;
  };
  const ready = greet();
  // The catch hangs on a branch of its own: it prevents an unhandled rejection, while `ready`
  // itself still rejects for those who await it.
  ready.catch(() => undefined); // calls fail by themselves when nobody waits for it

  const send = (method: string, { args, longCall }: PreparedCall): Promise<unknown> =>
    timeFileSystemBridgeCall(connectionId, method, () =>
      bridge.call(method, args, longCall as BridgeCallOptions),
    );
  // Write arguments are cloned before the split, so what goes out is made from the clones.
  const call = (method: string, args: readonly unknown[]): Promise<unknown> =>
    send(method, splitLongCall(method, cloneWriteArgsForTransfer(method, args)));

  const methods = Object.keys(fileSystemBridgeProtocol.calls);
  const calls = Object.fromEntries(
    methods.map((method) => [method, (...args: unknown[]) => call(method, args)]),
  ) as unknown as FileSystemBridgeCalls;

  return {
    ...calls,
    // These must follow the spread of `calls`, or the generated methods would replace them.
    writeFileChecked: (write) => tellingWhetherApplied(calls.writeFileChecked(write)),
    deleteFileChecked: (deletion) => tellingWhetherApplied(calls.deleteFileChecked(deletion)),
    // Goes to `send` directly, since `prepareApplyCall` has already separated what is sent from
    // what stays behind; the generic split knows no options slot for `apply`.
    async apply(changeset, options) {
      const prepared = await prepareApplyCall([changeset, options]);
      return tellingWhetherApplied(send('apply', prepared) as Promise<ChangesetReceipt>);
    },
    // Each piece is a `readRange` call of its own, and the signal goes both to the stream and to
    // these calls.
    readFileStream: (path, { position, length, signal } = {}) =>
      rangeStream(
        (from, wanted) =>
          calls.readRange(path, { position: from, length: wanted, ...(signal && { signal }) }),
        { offset: position, length, signal },
      ),

    ready,
    get hello() {
      if (!hello) throw new Error('The far side of the bridge has not said hello yet.');
      return { payload: hello };
    },
    watchReady: (request, handler) => bridge.startWatch(request, handler as FrameHandler),
    watchChangeSets: (request, handler) =>
      bridge.startWatch({ ...request, form: 'change-sets' }, handler as FrameHandler),
    eventChannel: eventChannel({
      // The request keeps the form that the event channel gave it; nothing is added here as for
      // change sets.
      watchReady: (request, handler) => bridge.startWatch(request, handler as FrameHandler),
      closed: new Promise((resolve) => client.onClose(resolve)),
      isDisposed: () => isDisposed,
      onLost: () => console.warn("[filesystem-bridge] The way to the project's files is lost."),
    }),
    dispose() {
      // Set before the bridge is disposed, so that a close caused by this very call already finds
      // `isDisposed` true.
      isDisposed = true;
      bridge.dispose();
    },
  };
}

type FrameHandler = (frame: unknown) => void;
