import type { Unsubscribe } from '@zorlen/core';
import type { z } from 'zod';
import type { ChannelCloseInfo } from './channel-close.ts';
import type { ChannelPort, TransferList } from './channel-port.ts';
import type {
  ArgumentsOf,
  CallName,
  ListenName,
  NotifyName,
  ProtocolSchemas,
} from './protocol-schemas.ts';
import type { StreamFlowControl } from './stream-flow-control.ts';
import type { ProgressFrame } from './wire-frames.ts';

export interface ChannelClientOptions<Schemas extends ProtocolSchemas = ProtocolSchemas> {
  readonly port: ChannelPort;
  /** Without them nothing is checked and every notification name is accepted. */
  readonly protocolSchemas?: Schemas | undefined;
  /** Milliseconds of silence after which the channel expires; without it, it never does. */
  readonly livenessTimeout?: number | undefined;
  /** Milliseconds by which a late liveness check tells that this process itself stood still. */
  readonly keepaliveGap?: number | undefined;
  readonly streamFlowControl?: Partial<StreamFlowControl> | undefined;
}

export interface CallOptions {
  /** Aborting ends the call here at once and aborts the signal that the server's side sees. */
  readonly signal?: AbortSignal | undefined;
  readonly onProgress?: ((frame: ProgressFrame) => void) | undefined;
  readonly transfer?: TransferList | undefined;
}

export interface ListenOptions {
  /** Aborting ends the sequence without an error and stops the server's side. */
  readonly signal?: AbortSignal | undefined;
}

/** The client end of a channel. Whatever is sent before the server's hello waits for it. */
export interface ChannelClient<Schemas extends ProtocolSchemas = ProtocolSchemas> {
  /** The server's hello; fails when it is refused, or when the channel closes before it came. */
  readonly ready: Promise<z.output<Schemas['hello']>>;
  call<Name extends CallName<Schemas>>(
    name: Name,
    args: ArgumentsOf<Schemas['calls'][Name]>,
    options?: CallOptions,
  ): Promise<z.output<Schemas['calls'][Name]['result']>>;
  /** Opens the stream at once, so that no event after this moment is missed. */
  listen<Name extends ListenName<Schemas>>(
    name: Name,
    args: ArgumentsOf<Schemas['listens'][Name]>,
    options?: ListenOptions,
  ): AsyncIterableIterator<z.output<Schemas['listens'][Name]['event']>>;
  notify(name: string, args: unknown): void;
  onNotify<Name extends NotifyName<Schemas>>(
    name: Name,
    handler: (args: z.output<Schemas['notifies'][Name]>) => void,
  ): Unsubscribe;
  /** Runs the handler once when the channel closes, at once if it already has. */
  onClose(handler: (info: ChannelCloseInfo) => void): Unsubscribe;
  close(): void;
}
