import { CodedError, onAbort } from '@zorlen/core';
import { createPushQueue } from '@zorlen/rpc';

/** A page that is so many events behind reads the log sooner than it would catch up. */
const MAX_WAITING_EVENTS = 1025;

interface Subscription<Event> {
  push(event: Event): void;
  close(): void;
}

/** Gives what the agents are saying to whoever follows the chat. Nothing is kept for those who come later. */
export class FanOut<Event extends { readonly chatId: string }> {
  readonly #subscriptions = new Map<string, Set<Subscription<Event>>>();
  readonly #own: (chatId: string) => () => void;
  #isClosed = false;

  /** `own` is told of each subscription's chat, and its answer of the end. */
  constructor(own: (chatId: string) => () => void) {
    this.#own = own;
  }

  /** Hands the event to all who follow the chat. It never waits: a subscriber that is too slow is dropped. */
  publish(event: Event): void {
    for (const subscription of this.#subscriptions.get(event.chatId) ?? []) {
      subscription.push(event);
    }
  }

  /** Returns the chat's events from the moment at which the first one is asked for. */
  async *subscribe(chatId: string, signal: AbortSignal): AsyncGenerator<Event, void> {
    if (this.#isClosed || signal.aborted) return;
    const queue = createPushQueue<Event>();
    let waiting = 0;
    const subscription: Subscription<Event> = {
      push(event) {
        if (waiting > MAX_WAITING_EVENTS) {
          leave();
          return queue.close({ error: tooFarBehind() });
        }
        waiting += 1;
        queue.push(event, () => (waiting -= 1));
      },
      close: () => queue.close(),
    };
    const subscriptions = this.#subscriptions.getOrInsertComputed(chatId, () => new Set());
    const leave = (): void => {
      subscriptions.delete(subscription);
      if (subscriptions.size === 0 && this.#subscriptions.get(chatId) === subscriptions) {
        this.#subscriptions.delete(chatId);
      }
    };
    const disown = this.#own(chatId);
    subscriptions.add(subscription);
    const forgetSignal = onAbort(signal, subscription.close);
    try {
      yield* queue.iterable;
    } finally {
      forgetSignal();
      leave();
      disown();
    }
  }

  close(): void {
    this.#isClosed = true;
    for (const subscriptions of this.#subscriptions.values()) {
      for (const subscription of subscriptions) subscription.close();
    }
  }
}

function tooFarBehind(): CodedError {
  return new CodedError(
    'SUBSCRIBER_BEHIND',
    'This subscriber fell too far behind; reattach from its cursor.',
  );
}
