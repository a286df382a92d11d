import { after, CodedError, every, getOwn, type Unsubscribe } from '@zorlen/core';
import { ChannelClosedError, Closing, type ChannelCloseInfo } from '../channel-close.ts';
import type { ChannelPort, TransferList } from '../ports/channel-port.ts';
import { createWarnings } from '../warnings.ts';
import type { ProtocolSchemas } from '../wire/protocol-schemas.ts';
import { unwrap } from '../wire/transfer-envelope.ts';
import {
  isWireMessage,
  toWireError,
  unreadableAnswer,
  wireVersion,
  type NotifyFrame,
  type RequestFrame,
  type SubscribeFrame,
  type WireMessage,
} from '../wire/wire-frames.ts';
import { validateWireFrame } from '../wire/wire-validation.ts';
import { ServedStreams } from './served-streams.ts';

export const defaultKeepaliveInterval = 2000;
/** Milliseconds that a goodbye may take to reach the far end before the port is closed over it. */
export const byeFlushTimeout = 250;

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
 * Results, stream events and notifications may be given as a `TransferEnvelope`. A signal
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

export interface ChannelServer {
  notify(name: string, args: unknown): void;
  /** Runs the handler once when the channel closes, at once if it already has. */
  onClose(handler: (info: ChannelCloseInfo) => void): Unsubscribe;
  /** Says goodbye with the reason and closes. */
  dispose(reason: string): void;
  /** Settles when the far end has taken the goodbye or is gone; waits `byeFlushTimeout` at most. */
  readonly closed: Promise<void>;
}

export function createChannelServer(options: ChannelServerOptions): ChannelServer {
  return new WireServer(options);
}

class WireServer implements ChannelServer {
  readonly closed: Promise<void>;
  readonly #port: ChannelPort;
  readonly #context: DispatchContext;
  readonly #schemas: ProtocolSchemas | undefined;
  readonly #impl: ChannelImplementation;
  readonly #closing = new Closing();
  readonly #stopWaiting: () => void;
  readonly #calls = new Map<string, AbortController>();
  readonly #streams = new ServedStreams({
    post: (frame, transfer) => this.#post(frame, transfer),
    open: (subscription, signal) => this.#openSource(subscription, signal),
  });
  readonly #warnings = createWarnings();

  constructor({
    port,
    sessionKey,
    hello,
    protocolSchemas,
    impl,
    ...options
  }: ChannelServerOptions) {
    this.#port = port;
    this.#context = { sessionKey };
    this.#schemas = protocolSchemas;
    this.#impl = impl;
    this.#post({ v: wireVersion, k: 'lh', o: 1, d: hello });

    const stopKeepalive = every(options.keepaliveInterval ?? defaultKeepaliveInterval, () =>
      this.#post({ v: wireVersion, k: 'lk' }),
    );
    this.#closing.onClose((info) => {
      stopKeepalive();
      const closed = new ChannelClosedError(info);
      for (const controller of this.#calls.values()) controller.abort(closed);
      this.#streams.stopAll(closed);
    });

    const farEndLeft = Promise.withResolvers<void>();
    const leavePort = [
      port.onMessage((message) => this.#onWire(message)),
      port.onClose(() => {
        this.#closing.settle({ code: 'PORT_CLOSED', reason: 'port-closed' });
        farEndLeft.resolve();
      }),
    ];
    this.#stopWaiting = farEndLeft.resolve;
    this.closed = (async () => {
      await farEndLeft.promise;
      for (const leave of leavePort) leave();
      port.close();
    })();
    this.closed.catch(() => undefined); // nobody needs to wait for it
    port.start?.();
  }

  notify(name: string, args: unknown): void {
    const { value, transferables } = unwrap(args);
    this.#post({ v: wireVersion, k: 'nt', n: name, a: value }, transferables);
  }

  onClose(handler: (info: ChannelCloseInfo) => void): Unsubscribe {
    return this.#closing.onClose(handler);
  }

  dispose(reason: string): void {
    if (this.#closing.info) return;
    try {
      this.#post({ v: wireVersion, k: 'lb', r: reason });
    } finally {
      this.#closing.settle({ code: 'CLOSED', reason });
      // A client that hears the goodbye closes its port, which proves that the goodbye arrived.
      after(byeFlushTimeout, this.#stopWaiting);
    }
  }

  #post(frame: WireMessage, transfer?: TransferList): void {
    if (!this.#closing.info) this.#port.postMessage(frame, transfer);
  }

  #onWire(message: unknown): void {
    if (this.#closing.info) return;
    if (!isWireMessage(message, this.#warnings.ofVersion)) {
      this.#refuseUnreadable(message);
      return;
    }
    switch (message.k) {
      case 'rq':
        return void this.#answer(message);
      case 'ss':
        return void this.#streams.feed(message);
      case 'su':
        this.#calls.get(message.i)?.abort();
        return this.#streams.stop(message.i);
      case 'fa':
        return this.#streams.acknowledge(message.i);
      case 'fw':
        this.#streams.limits = { initialCredits: message.c, maxOwnedBytes: message.b };
        return;
      case 'nt':
        return void this.#takeNotification(message);
      default: // the rest is for clients
    }
  }

  /** The caller or reader would otherwise wait for ever. */
  #refuseUnreadable(raw: unknown): void {
    const answer = unreadableAnswer(raw);
    if (answer?.k === 'rq') this.#post({ v: wireVersion, k: 'rs', i: answer.i, o: 0, e: answer.e });
    if (answer?.k === 'ss') this.#post({ v: wireVersion, k: 'se', i: answer.i, e: answer.e });
  }

  /** Answers once, also when the client has dropped the call. */
  async #answer({ i: id, n: name, a: payload }: RequestFrame): Promise<void> {
    const controller = new AbortController();
    this.#calls.set(id, controller);
    const progress = (report: unknown): void => {
      if (this.#calls.has(id)) this.#post({ v: wireVersion, k: 'rp', i: id, d: report });
    };
    try {
      const validator = this.#schemas && getOwn(this.#schemas.calls, name)?.args;
      const args = validateWireFrame({ validator, site: 'server-call-args', entry: name, payload });
      const context = { ...this.#context, progress };
      const result = await this.#impl.call(context, name, args, controller.signal);
      const { value, transferables } = unwrap(result);
      this.#post({ v: wireVersion, k: 'rs', i: id, o: 1, d: value }, transferables);
    } catch (error) {
      this.#post({ v: wireVersion, k: 'rs', i: id, o: 0, e: toWireError(error) });
    } finally {
      this.#calls.delete(id);
    }
  }

  async #openSource(
    { n: name, a: payload }: SubscribeFrame,
    signal: AbortSignal,
  ): Promise<AsyncIterable<unknown>> {
    if (!this.#impl.listen) {
      throw new CodedError('STREAM_UNKNOWN', `This channel has no stream "${name}".`);
    }
    const validator = this.#schemas && getOwn(this.#schemas.listens, name)?.args;
    const args = validateWireFrame({ validator, site: 'server-listen-args', entry: name, payload });
    return this.#impl.listen(this.#context, name, args, signal);
  }

  async #takeNotification({ n: name, a: payload }: NotifyFrame): Promise<void> {
    try {
      const validator = this.#schemas && getOwn(this.#schemas.notifies, name);
      const args = validateWireFrame({
        validator,
        site: 'server-notify-args',
        entry: name,
        payload,
      });
      await this.#impl.notify?.(this.#context, name, args);
    } catch (error) {
      console.error(`[rpc] notification "${name}" failed`, error); // there is nobody to answer
    }
  }
}
