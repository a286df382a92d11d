import {
  createBridgeCall,
  createChannelClient,
  type ChannelClient,
  type ChannelPort,
} from '@zorlen/rpc';
import type {
  ChangeSetWatchRequest,
  WatchChangeSet,
  WatchEvent,
  WatchHandle,
  WatchRequest,
} from '@zorlen/types';
import { fileSystemBridgeProtocol, type FileSystemBridgeHello } from '../protocol.ts';
import type { BridgeWatchRequest } from '../watch-frames.ts';
import { eventChannel, type EventChannel } from './event-channel.ts';
import { remoteCalls, type RemoteCalls } from './remote-calls.ts';

/** A project's files in another process. Failures arrive with their message, name, code and metadata. */
export interface FileSystemBridge extends RemoteCalls {
  /** Settles once the far side's hello was accepted. */
  readonly ready: Promise<void>;
  /** Throws before `ready`. */
  readonly hello: { readonly payload: FileSystemBridgeHello };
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

export function createFileSystemBridgeProxy({
  port,
}: {
  readonly port: ChannelPort;
}): FileSystemBridge {
  // Without a liveness bound: a computer that lacks memory or was asleep holds up the far side for minutes, and nobody
  // could open this way again. A far side that is gone is noticed at once, by its port.
  const client = createChannelClient({ port, protocolSchemas: fileSystemBridgeProtocol });
  return createTransferredFileSystemBridgeProxy({ client });
}

/** The bridge over a channel that somebody has opened already. */
export function createTransferredFileSystemBridgeProxy({
  client,
}: {
  readonly client: ChannelClient<typeof fileSystemBridgeProtocol>;
}): FileSystemBridge {
  const bridge = createBridgeCall(client as ChannelClient);
  let hello: FileSystemBridgeHello | undefined;
  let isDisposed = false;

  const greet = async () => {
    hello = await client.ready;
  };
  const ready = greet();
  ready.catch(() => undefined); // calls fail by themselves when nobody waits for it

  // The form of a watch decides which frames it hears.
  const watch = (request: BridgeWatchRequest, handler: (frame: never) => void): WatchHandle =>
    bridge.startWatch(request, handler as (frame: unknown) => void);

  return {
    ...remoteCalls(bridge),
    ready,
    get hello() {
      if (!hello) throw new Error('The far side of the bridge has not said hello yet.');
      return { payload: hello };
    },
    watchReady: watch,
    watchChangeSets: (request, handler) => watch({ ...request, form: 'change-sets' }, handler),
    eventChannel: eventChannel({
      watchReady: watch,
      closed: new Promise((resolve) => client.onClose(resolve)),
      isDisposed: () => isDisposed,
      onLost: () => console.warn("[filesystem-bridge] The way to the project's files is lost."),
    }),
    dispose() {
      isDisposed = true;
      bridge.dispose();
    },
  };
}
