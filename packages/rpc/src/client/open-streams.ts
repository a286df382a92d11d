import { CodedError, getOwn, onAbort, type Unsubscribe } from '@zorlen/core';
import { createPushQueue, type PushQueue } from '../push-queue.ts';
import { estimateOwnedBytes } from '../wire/owned-bytes.ts';
import type { ProtocolSchemas } from '../wire/protocol-schemas.ts';
import type { StreamEventFrame } from '../wire/wire-frames.ts';
import { validateWireFrame } from '../wire/wire-validation.ts';

export interface StreamOptions {
  readonly schemas: ProtocolSchemas | undefined;
  /** A stream with a larger event fails. */
  readonly maxFrameBytes: number;
  /** The reader has come past an event that the server had marked. */
  acknowledge(id: string): void;
  /** Nobody reads the stream any more, though the server hasn't ended it. */
  withdraw(id: string): void;
}

interface OpenStream {
  readonly name: string;
  readonly events: PushQueue<unknown>;
  readonly forgetSignal: Unsubscribe;
}

/** The streams that a client reads. Whoever takes one out ends it, so each ends once. */
export class OpenStreams {
  readonly #options: StreamOptions;
  readonly #streams = new Map<string, OpenStream>();

  constructor(options: StreamOptions) {
    this.#options = options;
  }

  get ids(): string[] {
    return [...this.#streams.keys()];
  }

  /** The stream ends when its reader stops or the signal aborts; if it already has, it never opens. */
  open(
    id: string,
    { name, signal }: { readonly name: string; readonly signal: AbortSignal | undefined },
  ): AsyncIterableIterator<unknown> {
    const events = createPushQueue<unknown>(() => {
      if (this.#take(id)) this.#options.withdraw(id);
    });
    const forgetSignal = onAbort(signal, () => void events.iterable.return?.());
    if (!signal?.aborted) this.#streams.set(id, { name, events, forgetSignal });
    return events.iterable;
  }

  onEvent({ i: id, d: payload, m: isMarked }: StreamEventFrame): void {
    const stream = this.#streams.get(id);
    if (!stream) return;
    const { name, events } = stream;
    try {
      this.#checkSize(name, payload);
      const event = validateWireFrame({
        validator: this.#options.schemas && getOwn(this.#options.schemas.listens, name)?.event,
        site: 'client-listen-event',
        entry: name,
        payload,
      });
      events.push(event, isMarked && (() => this.#options.acknowledge(id)));
    } catch (error) {
      this.refuse(id, error);
    }
  }

  /** The server, or the channel, has ended the stream. */
  close(id: string, failure?: { readonly error: unknown }): void {
    this.#take(id)?.events.close(failure);
  }

  /** What came cannot be read, so the server is to stop. */
  refuse(id: string, error: unknown): void {
    const stream = this.#take(id);
    if (!stream) return;
    this.#options.withdraw(id);
    stream.events.close({ error });
  }

  #checkSize(name: string, payload: unknown): void {
    const { maxFrameBytes } = this.#options;
    const bytes = estimateOwnedBytes(payload);
    if (bytes <= maxFrameBytes) return;
    throw new CodedError(
      'STREAM_FRAME_TOO_LARGE',
      `An event of "${name}" holds ${bytes} bytes; the stream takes at most ${maxFrameBytes}.`,
    );
  }

  #take(id: string): OpenStream | undefined {
    const stream = this.#streams.get(id);
    this.#streams.delete(id);
    stream?.forgetSignal();
    return stream;
  }
}
