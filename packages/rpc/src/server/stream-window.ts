import type { StreamFlowControl } from '../wire/stream-flow-control.ts';

export type WindowLimits = Pick<StreamFlowControl, 'initialCredits' | 'maxOwnedBytes'>;

/**
 * The sender's account of one stream: what it sent and the reader hasn't read. Rather than have
 * every event acknowledged, it marks one after each half window and hears when that one is read.
 */
export class StreamWindow {
  readonly #limits: WindowLimits;
  readonly #unread = { events: 0, bytes: 0 };
  #sinceMark = { events: 0, bytes: 0 };
  /** What each marked event acknowledges, oldest first. */
  readonly #marks: { readonly events: number; readonly bytes: number }[] = [];
  #wake: (() => void) | undefined;
  #isAbandoned = false;

  constructor(limits: WindowLimits) {
    this.#limits = limits;
  }

  /** Enters an event that is about to be sent, and tells whether it is to be marked. */
  enter(bytes: number): boolean {
    const { initialCredits, maxOwnedBytes } = this.#limits;
    for (const account of [this.#unread, this.#sinceMark]) {
      account.events += 1;
      account.bytes += bytes;
    }
    const isHalfWindow =
      this.#sinceMark.events * 2 >= initialCredits || this.#sinceMark.bytes * 2 >= maxOwnedBytes;
    if (isHalfWindow) {
      this.#marks.push(this.#sinceMark);
      this.#sinceMark = { events: 0, bytes: 0 };
    }
    return isHalfWindow;
  }

  /** The reader has come past the oldest marked event. */
  acknowledge(): void {
    const read = this.#marks.shift();
    if (!read) return;
    this.#unread.events -= read.events;
    this.#unread.bytes -= read.bytes;
    if (!this.#isFull()) this.#wake?.();
  }

  /** Waits until the reader has made room, or until the stream is given up. */
  async room(): Promise<void> {
    if (this.#isFull()) await new Promise<void>((resolve) => (this.#wake = resolve));
  }

  /** Nobody will read on, so nobody is to wait for it. */
  abandon(): void {
    this.#isAbandoned = true;
    this.#wake?.();
  }

  #isFull(): boolean {
    const { initialCredits, maxOwnedBytes } = this.#limits;
    if (this.#isAbandoned) return false;
    return this.#unread.events >= initialCredits || this.#unread.bytes >= maxOwnedBytes;
  }
}
