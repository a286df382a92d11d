import type { Unsubscribe } from '@zorlen/core';

/** Objects whose ownership moves to the receiver: message ports and byte buffers. */
export type TransferList = readonly object[];

/** What a channel runs on. Adapters make it of the platform's ports, tests of two ends in memory. */
export interface ChannelPort {
  postMessage(data: unknown, transfer?: TransferList): void;
  onMessage(handler: (data: unknown) => void): Unsubscribe;
  /** Present on ports that hold messages back until they are started. */
  start?(): void;
  /** Runs the handler once when the far end goes away, not when this end closes. */
  onClose(handler: () => void): Unsubscribe;
  close(): void;
}
