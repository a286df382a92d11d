/*
 * Turns a message port into calls, event streams and notifications. A call or stream gets an id,
 * is entered in a map under it and goes out as a frame, or waits in the send queue until the
 * server's hello is accepted. Incoming frames all pass through `#onWire`, which finds the entry by
 * its id and settles it or feeds it. Whatever ends the channel goes through `#close`, which
 * records the reason, settles what is still open and then closes the port.
 */
import { CodedError, getOwn, onAbort, type Unsubscribe } from '@zorlen/core';
import type { z } from 'zod';
import { ChannelClosedError, Closing, type ChannelCloseInfo } from './channel-close.ts';
import type { ChannelPort, TransferList } from './channel-port.ts';
import { watchLiveness, type Liveness } from './liveness.ts';
import { NamedTopics } from './named-topics.ts';
import { estimateOwnedBytes } from './owned-bytes.ts';
import type {
  ArgumentsOf,
  CallName,
  ListenName,
  NotifyName,
  ProtocolSchemas,
} from './protocol-schemas.ts';
import { createPushQueue, type PushQueue } from './push-queue.ts';
import { resolveStreamFlowControl, type StreamFlowControl } from './stream-flow-control.ts';
import { createWarnings } from './warnings.ts';
import {
  fromWireError,
  isWireMessage,
  unreadableAnswer,
  wireVersion,
  type HelloFrame,
  type NotifyFrame,
  type ProgressFrame,
  type ResponseFrame,
  type StreamEventFrame,
  type WireMessage,
} from './wire-frames.ts';
import { validateWireFrame } from './wire-validation.ts';

export interface ChannelClientOptions<Schemas extends ProtocolSchemas = ProtocolSchemas> {
  readonly port: ChannelPort;
  /** Without them nothing is checked and every notification name is accepted. */
  readonly protocolSchemas?: Schemas | undefined;
  /** Milliseconds of silence after which the channel expires; without it, it never does. */
  readonly livenessTimeout?: number | undefined;
  /** Milliseconds by which a late liveness check tells that this process itself stood still. */
  readonly keepaliveGap?: number | undefined;
  /**
   * Giving this, even as an empty object, also makes the client announce its window to the server
   * right after the hello.
   */
  readonly streamFlowControl?: Partial<StreamFlowControl> | undefined;
}

export interface CallOptions {
  /** Aborting ends the call here at once and aborts the signal that the server's side sees. */
  readonly signal?: AbortSignal | undefined;
  /**
   * Runs only while the call is open. What the handler throws is logged and leaves the call as it
   * was.
   */
  readonly onProgress?: ((frame: ProgressFrame) => void) | undefined;
  /**
   * Handed to the port when the frame is posted. A call that waits for the hello holds its
   * arguments uncopied until then, so a change made to them meanwhile is sent too.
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
   * Does nothing on a closed channel. Once the hello has come, a value that the port refuses makes
   * this throw; before that the failure can only be logged.
   */
  notify(name: string, args: unknown): void;
  onNotify<Name extends NotifyName<Schemas>>(
    name: Name,
    handler: (args: z.output<Schemas['notifies'][Name]>) => void,
  ): Unsubscribe;
  /** Runs the handler once when the channel closes, at once if it already has. */
  onClose(handler: (info: ChannelCloseInfo) => void): Unsubscribe;
  /**
   * Sends no goodbye frame. Open calls and streams fail with a `ChannelClosedError`, and closing
   * again does nothing.
   */
  close(): void;
}

export function createChannelClient<Schemas extends ProtocolSchemas = ProtocolSchemas>(
  options: ChannelClientOptions<Schemas>,
): ChannelClient<Schemas> {
  // The class works on plain strings and `unknown`. The schema types are only asserted here; at
  // run time they hold as far as `protocolSchemas` is given and checked.
  return new WireClient(options) as ChannelClient as ChannelClient<Schemas>;
}

interface PendingCall {
  readonly name: string;
  readonly resolve: (result: unknown) => void;
  readonly reject: (error: unknown) => void;
  readonly onProgress: CallOptions['onProgress'];
  readonly forgetSignal: Unsubscribe;
}

interface OpenStream {
  readonly name: string;
  readonly events: PushQueue<unknown>;
  readonly forgetSignal: Unsubscribe;
}

/** Whoever takes a call or a stream out of its map settles it, so each is settled once. */
class WireClient implements ChannelClient {
  readonly ready: Promise<unknown>;
  readonly #port: ChannelPort;
  readonly #schemas: ProtocolSchemas | undefined;
  readonly #flowControl: StreamFlowControl;
  readonly #announcesWindow: boolean;
  readonly #liveness: Liveness | undefined;
  readonly #closing = new Closing();
  readonly #hello = Promise.withResolvers<unknown>();
  #isReady = false;
  /**
   * Frames in the order they were sent, filled only before the hello. `#withdraw` may take one out
   * again, and the closing empties it to learn which calls never left.
   */
  #sendQueue: { readonly frame: WireMessage; readonly transfer: TransferList | undefined }[] = [];
  /**
   * One counter serves calls and streams, so an id is never in both maps. The first id is "1".
   */
  #lastId = 0;
  readonly #calls = new Map<string, PendingCall>();
  readonly #streams = new Map<string, OpenStream>();
  readonly #notifications = new NamedTopics((name) => ({
    name: `rpc-notify:${name}`,
    onError: () => undefined,
  }));
  readonly #warnings = createWarnings();

  constructor(options: ChannelClientOptions) {
    const { port, livenessTimeout, keepaliveGap } = options;
    this.#port = port;
    this.#schemas = options.protocolSchemas;
    this.#flowControl = resolveStreamFlowControl(options.streamFlowControl);
    this.#announcesWindow = options.streamFlowControl !== undefined;
    this.ready = this.#hello.promise;
    // A rejection without a handler counts as unhandled, which by default ends a Node process.
    // Those who do await `ready` still see the failure.
    this.ready.catch(() => undefined); // nobody needs to wait for it

    if (livenessTimeout !== undefined) {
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
    // Every way of closing ends in this one handler. It also works if the port reports its end
    // while the constructor still runs, since `Closing.onClose` then calls it at once.
    this.#closing.onClose((info) => {
      for (const leave of leavePort) leave();
      this.#liveness?.stop();
      this.#settleAll(info);
    });
    // Must come last: a started port may deliver the messages it held back, and the handlers above
    // have to be in place by then.
    port.start?.();
  }

  call(name: string, args: unknown, options: CallOptions = {}): Promise<unknown> {
    const { signal, onProgress, transfer } = options;
    return new Promise((resolve, reject) => {
      // Throwing inside the executor rejects the promise, so `call` itself never throws for an
      // aborted signal or a closed channel. Neither case uses up an id or sends anything.
      signal?.throwIfAborted();
      if (this.#closing.info) throw new ChannelClosedError(this.#closing.info, false);
      const id = this.#nextId();
      const forgetSignal = onAbort(signal, (reason) => {
        take(this.#calls, id)?.reject(reason);
        this.#withdraw(id);
      });
      // Has to precede the sending: when the port throws, `#post` looks for the call in this map
      // to reject it.
      this.#calls.set(id, { name, resolve, reject, onProgress, forgetSignal });
      this.#send({ v: wireVersion, k: 'rq', i: id, n: name, a: args }, transfer);
    });
  }

  listen(
    name: string,
    args: unknown,
    { signal }: ListenOptions = {},
  ): AsyncIterableIterator<unknown> {
    const id = this.#nextId();
    // Tells the server to stop only if the stream is still open here. After its end, its failure
    // or the channel's closing the entry is gone, and no frame is sent.
    const events = createPushQueue<unknown>(() => {
      if (take(this.#streams, id)) this.#withdraw(id);
    });
    const stop = (): void => void events.iterable.return?.();
    // An aborted signal is looked at before the closed channel, so with both the sequence is
    // merely empty instead of failing. The stream was never entered, so stopping it sends nothing.
    if (signal?.aborted) {
      stop();
    } else if (this.#closing.info) {
      events.close({ error: new ChannelClosedError(this.#closing.info) });
    } else {
      this.#streams.set(id, { name, events, forgetSignal: onAbort(signal, stop) });
      this.#send({ v: wireVersion, k: 'ss', i: id, n: name, a: args });
    }
    return events.iterable;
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

  #send(frame: WireMessage, transfer?: TransferList): void {
    // Dropping frames quietly matters here: a reader may still take buffered events, or a signal
    // may abort, after the channel has closed.
    if (this.#closing.info) return;
    if (this.#isReady) this.#post(frame, transfer);
    else this.#sendQueue.push({ frame, transfer });
  }

  /** A frame that the port refuses, as when a value can't be cloned, fails only what it was for. */
  #post(frame: WireMessage, transfer?: TransferList): void {
    try {
      this.#port.postMessage(frame, transfer);
    } catch (error) {
      // Only requests and subscriptions have an entry to fail under their id. The error of any
      // other frame goes back to the sender: `notify` passes it on to its caller, `#withdraw`
      // swallows it.
      if (frame.k === 'rq') take(this.#calls, frame.i)?.reject(error);
      else if (frame.k === 'ss') take(this.#streams, frame.i)?.events.close({ error });
      else throw error;
    }
  }

  /** Takes back a request or a subscription: unsent if it still waits, else by telling the server. */
  #withdraw(id: string): void {
    // Notifications carry no id and are passed over. If call "1" is aborted before the hello, its
    // frame is cut out here and the server never hears of it.
    const queued = this.#sendQueue.findIndex(({ frame }) => 'i' in frame && frame.i === id);
    if (queued >= 0) {
      this.#sendQueue.splice(queued, 1);
      return;
    }
    try {
      this.#send({ v: wireVersion, k: 'su', i: id });
    } catch {
      // The port is of no use any more, and its closing tells the server as well.
    }
  }

  #onWire(message: unknown): void {
    // Comes before the check of the frame, because even an unreadable message shows that the far
    // end is alive.
    this.#liveness?.heard();
    if (!isWireMessage(message, this.#warnings.ofVersion)) {
      this.#failUnreadable(message);
      return;
    }
    switch (message.k) {
      case 'lh':
        return this.#onHello(message);
      case 'rs':
        return this.#onResponse(message);
      case 'rp':
        return this.#onProgress(message);
      case 'sn':
        return this.#onStreamEvent(message);
      case 'sc':
        // Closing the queue doesn't discard events that arrived earlier; the reader gets those
        // first and then the end.
        return take(this.#streams, message.i)?.events.close();
      case 'se':
        return take(this.#streams, message.i)?.events.close({ error: fromWireError(message.e) });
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
    // A repeated hello is ignored, so the queue is flushed once and `ready` keeps its first
    // payload.
    if (this.#isReady) return;
    try {
      if (frame.o === 0) throw fromWireError(frame.e);
      const payload = validateWireFrame({
        validator: this.#schemas?.hello,
        site: 'client-hello',
        entry: 'hello',
        payload: frame.d,
      });
      // Set only after the payload was accepted. With a refused hello the queue stays unsent, and
      // `#settleAll` can report its calls as never sent.
      this.#isReady = true;
      this.#hello.resolve(payload);
    } catch (error) {
      // Rejects before closing, because `#settleAll` rejects the same promise with the closing
      // error and only the first rejection counts. So `ready` fails with the real cause.
      this.#hello.reject(error);
      this.#close({ code: 'CLOSED', reason: 'hello-error' });
      return;
    }
    this.#flushSendQueue();
  }

  #flushSendQueue(): void {
    const { initialCredits, maxOwnedBytes } = this.#flowControl;
    // The window goes out ahead of the queued frames, so the server has it before the first
    // subscription. `maxFrameBytes` is not part of it; that bound is checked only at this end.
    if (this.#announcesWindow) {
      this.#post({ v: wireVersion, k: 'fw', c: initialCredits, b: maxOwnedBytes });
    }
    for (const { frame, transfer } of this.#sendQueue.splice(0)) {
      try {
        this.#post(frame, transfer);
      } catch (error) {
        // The caller of `notify` is long gone.
        console.error('[rpc] a queued notification could not be sent', error);
      }
    }
  }

  #onResponse(frame: ResponseFrame): void {
    const call = take(this.#calls, frame.i);
    if (!call) return; // settled long ago
    try {
      if (frame.o === 0) throw fromWireError(frame.e);
      // The response carries only an id, so the name for the schema comes from the entry. A result
      // of the wrong form rejects the call just as an error from the server does.
      const result = validateWireFrame({
        validator: this.#schemas && getOwn(this.#schemas.calls, call.name)?.result,
        site: 'client-call-result',
        entry: call.name,
        payload: frame.d,
      });
      call.resolve(result);
    } catch (error) {
      call.reject(error);
    }
  }

  #onProgress(frame: ProgressFrame): void {
    try {
      // Looks the call up without taking it, since the call stays open. The `catch` keeps a
      // handler's error from reaching the port's message handler.
      this.#calls.get(frame.i)?.onProgress?.(frame);
    } catch (error) {
      console.error('[rpc] a progress handler threw', error);
    }
  }

  #onStreamEvent({ i: id, d, m: isMarked }: StreamEventFrame): void {
    const stream = this.#streams.get(id);
    if (!stream) return;
    try {
      // The size is checked before the validation, so an event that is too large is neither
      // validated nor buffered. Both failures end the whole stream, not just this event.
      this.#checkFrameBytes(stream.name, estimateOwnedBytes(d));
      const event = validateWireFrame({
        validator: this.#schemas && getOwn(this.#schemas.listens, stream.name)?.event,
        site: 'client-listen-event',
        entry: stream.name,
        payload: d,
      });
      // The acknowledgement is handed to the push queue with the event instead of being sent on
      // arrival, so that the server's pace can follow the reader. Events without the mark carry
      // none.
      const acknowledge = (): void => this.#send({ v: wireVersion, k: 'fa', i: id });
      stream.events.push(event, isMarked && acknowledge);
    } catch (error) {
      this.#failStream(id, error);
    }
  }

  #checkFrameBytes(name: string, bytes: number): void {
    const { maxFrameBytes } = this.#flowControl;
    // The limit itself is allowed: with `maxFrameBytes` at 10, an event of 10 bytes passes and one
    // of 11 throws.
    if (bytes <= maxFrameBytes) return;
    throw new CodedError(
      'STREAM_FRAME_TOO_LARGE',
      `An event of "${name}" holds ${bytes} bytes; the stream takes at most ${maxFrameBytes}.`,
    );
  }

  #failStream(id: string, error: unknown): void {
    // Taken out first, so that the queue's own stop callback finds no entry and the server isn't
    // told a second time.
    const stream = take(this.#streams, id);
    if (!stream) return;
    this.#withdraw(id);
    stream.events.close({ error });
  }

  #onNotification({ n: name, a: payload }: NotifyFrame): void {
    // Own properties only: a notification called "toString" must not find the method that every
    // object inherits. Without schemas any name passes.
    const validator = this.#schemas && getOwn(this.#schemas.notifies, name);
    if (this.#schemas && !validator) {
      this.#warnings.once(`The protocol has no notification "${name}".`);
      return;
    }
    // Spares the validation when nobody listens.
    if (!this.#notifications.has(name)) return;
    let args: unknown;
    try {
      args = validateWireFrame({ validator, site: 'client-notify-args', entry: name, payload });
    } catch {
      return; // nobody waits for a notification
    }
    this.#notifications.emit(name, args);
  }

  #failUnreadable(raw: unknown): void {
    // Without an answer there is nothing to tie the message to a call or stream, and it is
    // dropped. A failed stream is also withdrawn, since the server might go on sending; a call has
    // had its answer.
    const answer = unreadableAnswer(raw);
    if (!answer) return;
    const error = fromWireError(answer.e);
    if (answer.k === 'rs') take(this.#calls, answer.i)?.reject(error);
    else if (['sn', 'sc', 'se'].includes(answer.k)) this.#failStream(answer.i, error);
  }

  #close(info: ChannelCloseInfo): void {
    if (this.#closing.info) return;
    // `settle` stores the reason before it runs the handlers, so whatever they send is dropped and
    // a nested close returns above.
    this.#closing.settle(info);
    this.#port.close();
  }

  #settleAll(info: ChannelCloseInfo): void {
    // Empties the queue and keeps the ids that never left; a notification adds `false`, which
    // matches no id. If call "1" still waits for the hello, the set holds "1" and its error says
    // `requestSent: false`. After the hello the set is empty, and all open calls share one error
    // that leaves this undefined.
    const unsent = new Set(this.#sendQueue.splice(0).map(({ frame }) => 'i' in frame && frame.i));
    const closed = new ChannelClosedError(info);
    for (const id of this.#calls.keys()) {
      take(this.#calls, id)?.reject(unsent.has(id) ? new ChannelClosedError(info, false) : closed);
    }
    for (const id of this.#streams.keys()) {
      // Only after a goodbye may a reader take the events it has for the full sequence; any other
      // closing must show up as an error.
      const isComplete = info.code === 'PEER_CLOSED';
      take(this.#streams, id)?.events.close(isComplete ? undefined : { error: closed });
    }
    this.#hello.reject(closed); // unless it is settled
  }
}

/**
 * The only way out of either map. It also removes the abort listener, which would otherwise pile
 * up on a signal that outlives many calls. For an id already gone it gives `undefined`, which
 * makes late answers harmless.
 */
function take<Open extends { readonly forgetSignal: Unsubscribe }>(
  open: Map<string, Open>,
  id: string,
): Open | undefined {
  const entry = open.get(id);
  if (!entry) return undefined;
  open.delete(id);
  entry.forgetSignal();
  return entry;
}
