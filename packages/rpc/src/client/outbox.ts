import type { ChannelPort, TransferList } from '../ports/channel-port.ts';
import type { WireMessage } from '../wire/wire-frames.ts';

export interface Outgoing {
  readonly frame: WireMessage;
  readonly transfer?: TransferList | undefined;
  /** Hears that the port refused the frame, as when a value can't be cloned; else the sender does. */
  readonly onRefused?: (error: unknown) => void;
}

/** What a client sends. Until the server's hello it waits here, and can be taken back. */
export class Outbox {
  readonly #port: ChannelPort;
  readonly #waiting: Outgoing[] = [];
  #state: 'held' | 'open' | 'closed' = 'held';

  constructor(port: ChannelPort) {
    this.#port = port;
  }

  get isOpen(): boolean {
    return this.#state === 'open';
  }

  /** Sends nothing once the outbox is closed. */
  send(outgoing: Outgoing): void {
    if (this.#state === 'held') this.#waiting.push(outgoing);
    if (this.#state === 'open') this.#post(outgoing);
  }

  open(): void {
    this.#state = 'open';
    for (const outgoing of this.#waiting.splice(0)) {
      try {
        this.#post(outgoing);
      } catch (error) {
        // The caller of `notify` is long gone.
        console.error('[rpc] a queued notification could not be sent', error);
      }
    }
  }

  /** Answers whether the request or subscription was still here. */
  takeBack(id: string): boolean {
    const index = this.#waiting.findIndex(({ frame }) => 'i' in frame && frame.i === id);
    if (index >= 0) this.#waiting.splice(index, 1);
    return index >= 0;
  }

  close(): void {
    this.#state = 'closed';
    this.#waiting.length = 0;
  }

  #post({ frame, transfer, onRefused }: Outgoing): void {
    try {
      this.#port.postMessage(frame, transfer);
    } catch (error) {
      if (!onRefused) throw error;
      onRefused(error);
    }
  }
}
