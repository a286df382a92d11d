import { setImmediate as nextTurn } from 'node:timers/promises';
import type { WatchEvent } from '@zorlen/types';

const reset: WatchEvent = { type: 'reset' };

/** Subscribers post events to other processes, and a moved folder can bring thousands. */
const EVENTS_OF_A_TURN = 1000;

/**
 * Hands a watch its events in the order of the notifications, however long each took to look into. What can't
 * be delivered is made up for by a reset before anything else is told.
 */
export class WatchDelivery {
  readonly #handler: (event: WatchEvent) => void;
  readonly #track: (work: Promise<void>) => void;
  /** Settles when all events so far are out. Never fails. */
  #classifying: Promise<void> = Promise.resolve();
  #isUnsubscribed = false;
  #owesReset = false;
  #isRetryingReset = false;

  /** Nobody waits for the work of a watch, so whoever tracks it hears of its failures. */
  constructor(handler: (event: WatchEvent) => void, track: (work: Promise<void>) => void) {
    this.#handler = handler;
    this.#track = track;
  }

  /** Emits what a batch of notifications turned out to mean, after everything before it. */
  classify(events: Promise<readonly WatchEvent[]>): void {
    events.catch(() => undefined); // its turn to fail comes below
    this.#continue(async () => {
      try {
        for (const [index, event] of (await events).entries()) {
          if (index > 0 && index % EVENTS_OF_A_TURN === 0) await nextTurn();
          this.emit(event);
        }
      } catch (error) {
        this.emit(reset);
        throw error;
      }
    });
  }

  emit(event: WatchEvent): void {
    if (this.#isUnsubscribed) return;
    if (this.#owesReset && event.type !== 'reset') this.#owesReset = !this.#deliver(reset);
    if (!this.#deliver(event)) {
      this.#owesReset = true;
      this.#retryReset();
    } else if (event.type === 'reset') {
      this.#owesReset = false;
    }
  }

  end(): void {
    this.#isUnsubscribed = true;
  }

  #retryReset(): void {
    if (this.#isRetryingReset) return;
    this.#isRetryingReset = true;
    this.#continue(async () => {
      if (this.#owesReset) this.emit(reset);
      this.#isRetryingReset = false;
    });
  }

  #continue(step: () => Promise<void>): void {
    const work = this.#classifying.then(step);
    this.#track(work);
    this.#classifying = work.catch(() => undefined);
  }

  #deliver(event: WatchEvent): boolean {
    try {
      this.#handler(event);
      return true;
    } catch {
      return false;
    }
  }
}
