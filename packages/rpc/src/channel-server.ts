import type { Unsubscribe } from '@zorlen/core';
import type { ChannelCloseInfo } from './channel-close.ts';
import type { ChannelPort, TransferList } from './channel-port.ts';
import type { ProtocolSchemas } from './protocol-schemas.ts';

export interface ChannelServerOptions {
  readonly port: ChannelPort;
  /** A label that every dispatch carries in its context; the client is not asked for it. */
  readonly sessionKey: string;
  /** The payload of the hello, which is sent at once. */
  readonly hello: unknown;
  /** Milliseconds between signs of life; shorter than the liveness bound of the clients. */
  readonly keepaliveInterval?: number | undefined;
  readonly protocolSchemas?: ProtocolSchemas | undefined;
  readonly impl: ChannelImplementation;
}

export interface DispatchContext {
  readonly sessionKey: string;
}

export interface CallContext extends DispatchContext {
  /** Sends a progress report to the caller; nothing once the call was answered. */
  progress(report: unknown): void;
}

/**
 * Results, stream events and notifications may be given as a {@link TransferEnvelope}. A signal
 * aborts when the client drops the call or stream, or when the channel closes.
 */
export interface ChannelImplementation {
  call(context: CallContext, name: string, args: unknown, signal: AbortSignal): unknown;
  listen?(
    context: DispatchContext,
    name: string,
    args: unknown,
    signal: AbortSignal,
  ): AsyncIterable<unknown> | Promise<AsyncIterable<unknown>>;
  notify?(context: DispatchContext, name: string, args: unknown): void | Promise<void>;
}

/** Posts `value` itself, not a copy, and moves the transferables with it. */
export interface TransferEnvelope<Value = unknown> {
  readonly value: Value;
  readonly transferables: TransferList;
}

export interface ChannelServer {
  notify(name: string, args: unknown): void;
  /** Runs the handler once when the channel closes, at once if it already has. */
  onClose(handler: (info: ChannelCloseInfo) => void): Unsubscribe;
  /** Says goodbye with the reason and closes. */
  dispose(reason: string): void;
  /** Settles when the far end has taken the goodbye or is gone; waits `byeFlushTimeout` at most. */
  readonly closed: Promise<void>;
}
