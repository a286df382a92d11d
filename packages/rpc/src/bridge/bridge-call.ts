/*
 * Carries calls, watches and broadcast events over one channel client, and wraps the outcome of
 * each call on the serving side. An operation's error travels as an ordinary answer with the
 * status "failed", which the client turns back into a thrown error. A watch has a stream of its
 * own, while all broadcast listeners share one that is opened on demand and sorted by event name.
 * Disposal aborts the pending calls with its own error before it closes the channel, and calls
 * made later fail with that same error.
 */
import { CodedError, messageOf, Topic, type Unsubscribe } from '@zorlen/core';
import type { WatchHandle } from '@zorlen/types';
import { z } from 'zod';
import { bridgeErrorSchema, deserializeBridgeError, serializeBridgeError } from './bridge-error.ts';
import type { CallOptions, ChannelClient } from '../client/channel-client.ts';
import { ChannelClosedError } from '../channel-close.ts';
import { NamedTopics } from '../named-topics.ts';
import type { ArgumentsOf, CallName, ProtocolSchemas } from '../wire/protocol-schemas.ts';
import { extractTransferables } from '../wire/transferables.ts';

/** The streams that the serving side of a bridge offers. */
export const bridgeStreams = {
  /** Takes `{ request }`; yields the watch-ready frame once and the watch's events. */
  watch: 'watch',
  /** Yields a `BridgeBroadcast` for each event that goes to all. */
  broadcast: 'broadcast',
} as const;

export interface BridgeBroadcast {
  readonly eventName: string;
  readonly event: unknown;
}

export const bridgeWatchReadyFrame = { kind: 'watch-ready' } as const;

export function isBridgeWatchReadyFrame(frame: unknown): boolean {
  // Takes any frame, also null or undefined, and compares the kind by value, since a frame that
  // crossed the channel is no longer the same object.
  return (frame as { kind?: unknown } | null)?.kind === bridgeWatchReadyFrame.kind;
}

/** The result of every bridged call: its value, or the whole error that the operation raised. */
export function bridgeAnswerSchema<Value extends z.ZodType>(value: Value) {
  return z.discriminatedUnion('status', [
    z.object({ status: z.literal('done'), value }),
    z.object({ status: z.literal('failed'), error: bridgeErrorSchema }),
  ]);
}
type BridgeAnswer = z.infer<ReturnType<typeof bridgeAnswerSchema>>;

/** The serving side's half of a bridged call. */
export async function answerBridgeCall(operation: () => unknown): Promise<BridgeAnswer> {
  try {
    // The await has to be inside the try: a returned promise that rejects would otherwise escape
    // as a raw rejection and not become a failed answer.
    return { status: 'done', value: await operation() };
  } catch (error) {
    return { status: 'failed', error: serializeBridgeError(error) };
  }
}

export interface BridgeCallOptions extends Omit<CallOptions, 'onProgress'> {
  readonly onProgress?: ((report: unknown) => void) | undefined;
}

/** The client's half of one connection. */
export interface BridgeCall<Schemas extends ProtocolSchemas = ProtocolSchemas> {
  /** Moves the buffers in the arguments, unless `transfer` lists others. */
  call<Name extends CallName<Schemas>>(
    name: Name,
    args: ArgumentsOf<Schemas['calls'][Name]>,
    options?: BridgeCallOptions,
  ): Promise<ValueOf<z.output<Schemas['calls'][Name]['result']>>>;
  startWatch(request: unknown, handler: (frame: unknown) => void): WatchHandle;
  listen(eventName: string, handler: (event: unknown) => void): Unsubscribe;
  /** Fails what is pending and closes the channel. */
  dispose(): void;
}

/**
 * Picks the value's type out of the successful answer, so callers of a bridged call never see the
 * wrapper with its status.
 */
type ValueOf<Answer> =
  Extract<Answer, { status: 'done' }> extends { value: infer Value } ? Value : never;

export function createBridgeCall<Schemas extends ProtocolSchemas>(
  client: ChannelClient<Schemas>,
): BridgeCall<Schemas> {
  // The class works with plain names and unknown values; the schemas exist in the types only, so
  // nothing is validated here.
  return new ChannelBridge(client as ChannelClient) as BridgeCall as BridgeCall<Schemas>;
}

class ChannelBridge implements BridgeCall {
  readonly #client: ChannelClient;
  readonly #disposal = new AbortController();
  readonly #events = new NamedTopics((eventName) => ({
    name: `bridge:${eventName}`,
    onError: (error) =>
      console.error(`[BridgeCall] Event listener error for '${eventName}':`, error),
  }));
  /**
   * True while a broadcast stream is open, so that more listeners don't open a second one.
   */
  #hearsBroadcasts = false;

  constructor(client: ChannelClient) {
    this.#client = client;
  }

  async call(name: string, args: unknown, options: BridgeCallOptions = {}): Promise<unknown> {
    // Collecting the buffers is only the default. A caller that passes an empty transfer list
    // keeps its own buffers usable.
    const { signal, onProgress, transfer = extractTransferables(args) } = options;
    // Each call also listens to the disposal signal, beside the caller's own, so whichever aborts
    // first ends it.
    const answer = await this.#client.call(name, args, {
      signal: signal ? AbortSignal.any([signal, this.#disposal.signal]) : this.#disposal.signal,
      onProgress: onProgress && ((frame) => onProgress(frame.d)),
      transfer,
    });
    const outcome = answer as BridgeAnswer;
    if (outcome.status === 'failed') throw deserializeBridgeError(outcome.error);
    return outcome.value;
  }

  startWatch(request: unknown, handler: (frame: unknown) => void): WatchHandle {
    const subscription = new AbortController();
    const ready = Promise.withResolvers<void>();
    // A topic, so that a handler that throws misses one frame and not the rest.
    const frames = new Topic<unknown>({ name: 'bridge-watch' });
    frames.subscribe(handler);
    const { signal } = subscription;
    const stream = this.#client.listen(bridgeStreams.watch, { request }, { signal });
    const follow = async (): Promise<void> => {
      try {
        for await (const frame of stream) {
          // Frames that were already queued when the caller unsubscribed are dropped.
          if (signal.aborted) break;
          if (isBridgeWatchReadyFrame(frame)) ready.resolve();
          else frames.emit(frame);
        }
        // Does nothing if the ready frame came earlier, because a promise settles only once.
        // Otherwise whoever waits for readiness would wait for ever.
        ready.reject(new Error('Bridge watch closed before registration'));
      } catch (thrown) {
        const error = thrown instanceof Error ? thrown : new Error(messageOf(thrown));
        ready.reject(error);
        // Thrown again so that closed rejects too; without this, a failed watch would look like
        // one that ended normally.
        throw error;
      }
    };
    const closed = follow();
    // A caller may look at just one of the two promises, or at neither. The empty handlers keep
    // the other from being reported as an unhandled rejection, and anyone who awaits them still
    // gets the error.
    for (const outcome of [ready.promise, closed]) outcome.catch(() => undefined);
    return { unsubscribe: () => subscription.abort(), ready: ready.promise, closed };
  }

  listen(eventName: string, handler: (event: unknown) => void): Unsubscribe {
    // The stream is opened without waiting, and the handler is subscribed in the same turn, so it
    // is in place before the first event can be read.
    if (!this.#hearsBroadcasts) void this.#hearBroadcasts();
    return this.#events.subscribe(eventName, handler);
  }

  dispose(): void {
    if (this.#disposal.signal.aborted) return;
    this.#events.dispose();
    // Comes before the close, so that pending calls fail with BRIDGE_CLOSED and not with whatever
    // closing the channel would give them. The aborted signal also marks the bridge as disposed
    // for the check above.
    this.#disposal.abort(new CodedError('BRIDGE_CLOSED', 'The bridge is closed.'));
    try {
      this.#client.close();
    } catch (error) {
      console.error('[BridgeCall] the channel could not be closed', error);
    }
  }

  async #hearBroadcasts(): Promise<void> {
    // Set before the first await, so a second listener in the same turn already finds it true.
    this.#hearsBroadcasts = true;
    const { signal } = this.#disposal;
    const stream = this.#client.listen(bridgeStreams.broadcast, undefined, { signal });
    try {
      for await (const item of stream) {
        const { eventName, event } = item as BridgeBroadcast;
        this.#events.emit(eventName, event);
      }
    } catch (error) {
      // A closed channel is an expected end of the stream and is not reported; other errors are
      // logged, as no caller awaits this method.
      if (!(error instanceof ChannelClosedError)) {
        console.error('[BridgeCall] the broadcast events ended', error);
      }
    } finally {
      this.#hearsBroadcasts = false; // the next listener opens them again
    }
  }
}
