/*
 * Lets one end of a message port call the other, read its streams and exchange notifications with
 * it, as frames told apart by their `k` field. `WireClient` sends through an outbox that holds
 * frames until the server's hello is accepted. Incoming messages reach `#onWire`, which hands
 * answers to the pending calls, events to the open streams and notifications to their topics.
 * Every way of closing goes through `#close`, where the first one wins, and the handler registered
 * in the constructor then ends whatever still waits.
 */
import { getOwn, onAbort, type Unsubscribe } from '@zorlen/core';
import type { z } from 'zod';
import { ChannelClosedError, Closing, type ChannelCloseInfo } from '../channel-close.ts';
import { NamedTopics } from '../named-topics.ts';
import type { ChannelPort, TransferList } from '../ports/channel-port.ts';
import { createWarnings } from '../warnings.ts';
import type {
  ArgumentsOf,
  CallName,
  ListenName,
  NotifyName,
  ProtocolSchemas,
} from '../wire/protocol-schemas.ts';
import { resolveStreamFlowControl, type StreamFlowControl } from '../wire/stream-flow-control.ts';
import {
  fromWireError,
  isWireMessage,
  unreadableAnswer,
  wireVersion,
  type HelloFrame,
  type NotifyFrame,
  type ProgressFrame,
  type WireMessage,
} from '../wire/wire-frames.ts';
import { validateWireFrame } from '../wire/wire-validation.ts';
import { watchLiveness, type Liveness } from './liveness.ts';
import { OpenStreams } from './open-streams.ts';
import { Outbox } from './outbox.ts';
import { PendingCalls } from './pending-calls.ts';

export interface ChannelClientOptions<Schemas extends ProtocolSchemas = ProtocolSchemas> {
  readonly port: ChannelPort;
  /** Without schemas nothing is checked and every notification name is accepted. */
  readonly protocolSchemas?: Schemas | undefined;
  /** Milliseconds of silence after which the channel expires; without it, it never does. */
  readonly livenessTimeout?: number | undefined;
  /** Milliseconds by which a late liveness check tells that this process itself stood still. */
  readonly keepaliveGap?: number | undefined;
  /**
   * Giving this, even as an empty object, makes the constructor queue an `fw` frame. Without it
   * none goes out, yet the resolved `maxFrameBytes` still bounds the events of a stream.
   */
  readonly streamFlowControl?: Partial<StreamFlowControl> | undefined;
}

export interface CallOptions {
  /** Aborting ends the call here at once and aborts the signal that the server's side sees. */
  readonly signal?: AbortSignal | undefined;
  /**
   * Runs only while the call waits. What it throws is logged and doesn't fail the call.
   */
  readonly onProgress?: ((frame: ProgressFrame) => void) | undefined;
  /**
   * Before the hello these wait with the request, so a buffer changed in the meantime is sent as
   * changed.
   */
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
  /**
   * Throws when an open port refuses the frame. A queued one that is refused is only logged, and
   * after the close nothing is sent.
   */
  notify(name: string, args: unknown): void;
  onNotify<Name extends NotifyName<Schemas>>(
    name: Name,
    handler: (args: z.output<Schemas['notifies'][Name]>) => void,
  ): Unsubscribe;
  /** Runs the handler once when the channel closes, at once if it already has. */
  onClose(handler: (info: ChannelCloseInfo) => void): Unsubscribe;
  close(): void;
}

export function createChannelClient<Schemas extends ProtocolSchemas = ProtocolSchemas>(
  options: ChannelClientOptions<Schemas>,
): ChannelClient<Schemas> {
  // The class deals in plain strings and `unknown`, so the types of the schemas exist only through
  // this cast. At run time the checks of incoming payloads stand behind them.
  return new WireClient(options) as ChannelClient as ChannelClient<Schemas>;
}

class WireClient implements ChannelClient {
  readonly ready: Promise<unknown>;
  readonly #port: ChannelPort;
  readonly #schemas: ProtocolSchemas | undefined;
  readonly #outbox: Outbox;
  readonly #calls: PendingCalls;
  readonly #streams: OpenStreams;
  readonly #notifications = new NamedTopics((name) => ({
    name: `rpc-notify:${name}`,
    onError: () => undefined,
  }));
  readonly #liveness: Liveness | undefined;
  readonly #hello = Promise.withResolvers<unknown>();
  readonly #closing = new Closing();
  readonly #warnings = createWarnings();
  /**
   * Calls and streams draw from this one counter, so call "1" may be followed by stream "2". Their
   * ids must not overlap, because an `su` frame and `takeBack` go by the id alone.
   */
  #lastId = 0;

  constructor(options: ChannelClientOptions) {
    const { port, protocolSchemas, livenessTimeout, keepaliveGap, streamFlowControl } = options;
    const { initialCredits, maxFrameBytes, maxOwnedBytes } =
      resolveStreamFlowControl(streamFlowControl);
    this.#port = port;
    this.#schemas = protocolSchemas;
    this.#outbox = new Outbox(port);
    this.#calls = new PendingCalls(protocolSchemas);
    this.#streams = new OpenStreams({
      schemas: protocolSchemas,
      maxFrameBytes,
      acknowledge: (id) => this.#send({ v: wireVersion, k: 'fa', i: id }),
      withdraw: (id) => this.#withdraw(id),
    });
    this.ready = this.#hello.promise;
    // The empty handler keeps a refused hello or an early close from becoming an unhandled
    // rejection. Whoever awaits `ready` still gets the error.
    this.ready.catch(() => undefined); // nobody needs to wait for it
    // Queued in the constructor, so it goes out ahead of any request or subscription once the
    // outbox opens.
    if (streamFlowControl) {
      this.#send({ v: wireVersion, k: 'fw', c: initialCredits, b: maxOwnedBytes });
    }

    if (livenessTimeout !== undefined) {
      // Set before the port's handlers, since `#onWire` reports each message to it. Silence counts
      // only from the first message on, so a slow start doesn't expire the channel.
      this.#liveness = watchLiveness({
        timeout: livenessTimeout,
        keepaliveGap,
        expire: () => this.#close({ code: 'LIVENESS_EXPIRED', reason: 'liveness-timeout' }),
      });
    }
    const leavePort = [
      port.onMessage((message) => this.#onWire(message)),
      port.onClose(() => this.#close({ code: 'PORT_CLOSED', reason: 'port-closed' })),
    ];
    // Registered once `leavePort` is complete, because the handler reads it. If the port has
    // reported its closing by now, the handler still runs, at once.
    this.#closing.onClose((info) => {
      for (const leave of leavePort) leave();
      this.#liveness?.stop();
      this.#settleAll(info);
    });
    // Started last, so that no message arrives before its handler is in place.
    port.start?.();
  }

  async call(name: string, args: unknown, options: CallOptions = {}): Promise<unknown> {
    const { signal, onProgress, transfer } = options;
    signal?.throwIfAborted();
    // The `false` says that the request never went out, as it does in `#settleAll`.
    if (this.#closing.info) throw new ChannelClosedError(this.#closing.info, false);
    const id = this.#nextId();
    // The entry must exist before the send: an open outbox posts at once, and a port that refuses
    // calls `onRefused` during the send, which finds the call by its id.
    const result = this.#calls.add(id, { name, onProgress });
    this.#outbox.send({
      frame: { v: wireVersion, k: 'rq', i: id, n: name, a: args },
      transfer,
      onRefused: (error) => this.#calls.fail(id, error),
    });
    const forgetSignal = onAbort(signal, (reason) => {
      // An abort that comes after the call was settled finds no entry, so no `su` frame follows an
      // answer.
      if (this.#calls.fail(id, reason)) this.#withdraw(id);
    });
    try {
      // The `await` matters: without it the `finally` would drop the abort handler at once, and
      // aborting a waiting call would do nothing.
      return await result;
    } finally {
      forgetSignal();
    }
  }

  listen(
    name: string,
    args: unknown,
    { signal }: ListenOptions = {},
  ): AsyncIterableIterator<unknown> {
    const id = this.#nextId();
    const events = this.#streams.open(id, { name, signal });
    const fail = (error: unknown): void => this.#streams.close(id, { error });
    // A closed channel or a refused frame shows up as an error of the iterator and isn't thrown
    // here. With an aborted signal `open` has kept no stream, so subscribing would bring events
    // that nobody reads.
    if (this.#closing.info) {
      fail(new ChannelClosedError(this.#closing.info));
    } else if (!signal?.aborted) {
      const frame = { v: wireVersion, k: 'ss', i: id, n: name, a: args } as const;
      this.#outbox.send({ frame, onRefused: fail });
    }
    return events;
  }

  notify(name: string, args: unknown): void {
    this.#send({ v: wireVersion, k: 'nt', n: name, a: args });
  }

  onNotify(name: string, handler: (args: unknown) => void): Unsubscribe {
    return this.#notifications.subscribe(name, handler);
  }

  onClose(handler: (info: ChannelCloseInfo) => void): Unsubscribe {
    return this.#closing.onClose(handler);
  }

  close(): void {
    this.#close({ code: 'CLOSED', reason: 'closed' });
  }

  #nextId(): string {
    this.#lastId += 1;
    return String(this.#lastId);
  }

  #send(frame: WireMessage): void {
    this.#outbox.send({ frame });
  }

  /** Tells the server that nobody waits for the call or stream any more, if it has heard of it. */
  #withdraw(id: string): void {
    // Before the hello the frame still lies in the outbox, and removing it is enough. Once the
    // outbox is open nothing waits there, so the server has to be told.
    if (this.#outbox.takeBack(id)) return;
    try {
      this.#send({ v: wireVersion, k: 'su', i: id });
    } catch {
      // The port is of no use any more, and its closing tells the server as well.
    }
  }

  #onWire(message: unknown): void {
    // Comes before the check, so that even an unreadable message ends the silence.
    this.#liveness?.heard();
    if (!isWireMessage(message, this.#warnings.ofVersion)) {
      this.#failUnreadable(message);
      return;
    }
    switch (message.k) {
      case 'lh':
        return this.#onHello(message);
      case 'rs':
        return this.#calls.onResponse(message);
      case 'rp':
        return this.#calls.onProgress(message);
      case 'sn':
        return this.#streams.onEvent(message);
      case 'sc':
        return this.#streams.close(message.i);
      case 'se':
        return this.#streams.close(message.i, { error: fromWireError(message.e) });
      case 'nt':
        return this.#onNotification(message);
      case 'lb':
        return this.#close({ code: 'PEER_CLOSED', reason: message.r });
      case 'fa':
      case 'fw':
        return this.#warnings.once(
          `A server sent a "${message.k}" frame, which only clients send.`,
        );
      default: // a keepalive has done its work by arriving
    }
  }

  #onHello(frame: HelloFrame): void {
    // A further hello is ignored, as the queue has already been sent.
    if (this.#outbox.isOpen) return;
    try {
      if (frame.o === 0) throw fromWireError(frame.e);
      const payload = validateWireFrame({
        validator: this.#schemas?.hello,
        site: 'client-hello',
        entry: 'hello',
        payload: frame.d,
      });
      this.#hello.resolve(payload);
    } catch (error) {
      // Rejected before the close, because `#settleAll` rejects it too, with a
      // `ChannelClosedError`. Only the first rejection counts, so `ready` fails with the real
      // cause.
      this.#hello.reject(error);
      this.#close({ code: 'CLOSED', reason: 'hello-error' });
      return;
    }
    // Reached only with an accepted hello, so a refused one lets none of the queued frames out.
    this.#outbox.open();
  }

  #onNotification({ n: name, a: payload }: NotifyFrame): void {
    const validator = this.#schemas && getOwn(this.#schemas.notifies, name);
    if (this.#schemas && !validator) {
      this.#warnings.once(`The protocol has no notification "${name}".`);
      return;
    }
    // Asked before the check, so a payload that nobody listens for isn't validated at all.
    if (!this.#notifications.has(name)) return;
    let args: unknown;
    try {
      args = validateWireFrame({ validator, site: 'client-notify-args', entry: name, payload });
    } catch {
      return; // nobody waits for a notification
    }
    this.#notifications.emit(name, args);
  }

  /**
   * A message that can't be read may still name its call or stream, which then fails instead of
   * waiting on. A stream is refused, which also tells the server to stop; a call needs no such
   * word, since its answer has come.
   */
  #failUnreadable(raw: unknown): void {
    const answer = unreadableAnswer(raw);
    if (!answer) return;
    const error = fromWireError(answer.e);
    if (answer.k === 'rs') this.#calls.fail(answer.i, error);
    else if (['sn', 'sc', 'se'].includes(answer.k)) this.#streams.refuse(answer.i, error);
  }

  #close(info: ChannelCloseInfo): void {
    if (this.#closing.info) return;
    // This ends the calls and streams through the constructor's handler. It precedes the port's
    // `close`, which may throw.
    this.#closing.settle(info);
    this.#port.close();
  }

  #settleAll(info: ChannelCloseInfo): void {
    const error = new ChannelClosedError(info);
    for (const id of this.#calls.ids) {
      // With call "1" sent and call "2" still queued, only "2" is taken back, and its error says
      // that it never went out.
      const wasSent = !this.#outbox.takeBack(id);
      this.#calls.fail(id, wasSent ? error : new ChannelClosedError(info, false));
    }
    const failure = info.code === 'PEER_CLOSED' ? undefined : { error };
    for (const id of this.#streams.ids) this.#streams.close(id, failure);
    // Must follow the calls' loop: closing empties the queue, and `takeBack` would then report
    // every call as sent.
    this.#outbox.close();
    this.#hello.reject(error); // unless it is settled
  }
}
