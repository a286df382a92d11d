import { onAbort } from '@zorlen/core';
import type { TransferList } from '../ports/channel-port.ts';
import { estimateOwnedBytes } from '../wire/owned-bytes.ts';
import {
  defaultInitialStreamCredits,
  defaultMaxStreamOwnedBytes,
} from '../wire/stream-flow-control.ts';
import { unwrap } from '../wire/transfer-envelope.ts';
import {
  toWireError,
  wireVersion,
  type SubscribeFrame,
  type WireMessage,
} from '../wire/wire-frames.ts';
import { StreamWindow, type WindowLimits } from './stream-window.ts';

export interface StreamSources {
  post(frame: WireMessage, transfer?: TransferList): void;
  /** Gives what the subscription asks for; the signal aborts when nobody reads it any more. */
  open(
    subscription: SubscribeFrame,
    signal: AbortSignal,
  ): AsyncIterable<unknown> | Promise<AsyncIterable<unknown>>;
}

interface ServedStream {
  readonly controller: AbortController;
  readonly window: StreamWindow;
}

/** The streams that a server feeds, none further ahead of its reader than the client allows. */
export class ServedStreams {
  /** Limits of the streams that begin from now on. */
  limits: WindowLimits = {
    initialCredits: defaultInitialStreamCredits,
    maxOwnedBytes: defaultMaxStreamOwnedBytes,
  };
  readonly #sources: StreamSources;
  readonly #streams = new Map<string, ServedStream>();

  constructor(sources: StreamSources) {
    this.#sources = sources;
  }

  async feed(subscription: SubscribeFrame): Promise<void> {
    const { i: id } = subscription;
    const { post, open } = this.#sources;
    const stream = { controller: new AbortController(), window: new StreamWindow(this.limits) };
    const { signal } = stream.controller;
    this.#streams.set(id, stream);
    const send = (event: unknown): void => {
      const { value, transferables } = unwrap(event);
      const mark = stream.window.enter(estimateOwnedBytes(value)) ? { m: 1 as const } : {};
      post({ v: wireVersion, k: 'sn', i: id, d: value, ...mark }, transferables);
    };
    try {
      await pump(await open(subscription, signal), stream, send);
      if (!signal.aborted) post({ v: wireVersion, k: 'sc', i: id });
    } catch (error) {
      if (signal.aborted) return;
      post({ v: wireVersion, k: 'se', i: id, e: toWireError(error) });
      stream.controller.abort(error); // the source may have more to give
    } finally {
      this.#streams.delete(id);
    }
  }

  acknowledge(id: string): void {
    this.#streams.get(id)?.window.acknowledge();
  }

  stop(id: string): void {
    this.#streams.get(id)?.controller.abort();
  }

  stopAll(reason: unknown): void {
    for (const { controller } of this.#streams.values()) controller.abort(reason);
  }
}

/** Sends what the source yields, until it ends or nobody reads on. */
async function pump(
  source: AsyncIterable<unknown>,
  { controller: { signal }, window }: ServedStream,
  send: (event: unknown) => void,
): Promise<void> {
  const events = source[Symbol.asyncIterator]();
  onAbort(signal, () => {
    window.abandon();
    events.return?.().catch(() => undefined); // nobody is left to hear of it
  });
  while (!signal.aborted) {
    const next = await events.next();
    if (signal.aborted || next.done) return;
    send(next.value);
    await window.room();
  }
}
