import { onAbort } from './aborts.ts';
import { after } from './timers.ts';

export type Unsubscribe = () => void;

export interface TopicOptions {
  /** Stands in the report of a handler that threw. */
  readonly name: string;
  readonly onError?: (error: unknown) => void;
}

export interface WaitOptions {
  readonly signal?: AbortSignal | undefined;
  /** The longest time, in milliseconds. */
  readonly within?: number;
}

/** Fans one event out to many handlers, in the order they subscribed. */
export class Topic<Event> {
  readonly name: string;
  readonly #onError: (error: unknown) => void;
  /** One object for each subscription, so that a handler may subscribe twice. */
  readonly #subscriptions = new Set<{ readonly handler: (event: Event) => void }>();

  constructor({ name, onError }: TopicOptions) {
    this.name = name;
    this.#onError = onError ?? ((error) => console.error(`[Topic:${name}] handler threw`, error));
  }

  get size(): number {
    return this.#subscriptions.size;
  }

  subscribe(handler: (event: Event) => void): Unsubscribe {
    const subscription = { handler };
    this.#subscriptions.add(subscription);
    return () => {
      this.#subscriptions.delete(subscription);
    };
  }

  /** Waits for the first event of which `pick` makes something. Gives nothing once the signal aborts or the time is over. */
  async first<Picked>(
    pick: (event: Event) => Picked | undefined,
    { signal, within }: WaitOptions = {},
  ): Promise<Picked | undefined> {
    const waiting = Promise.withResolvers<Picked | undefined>();
    const stops = [
      this.subscribe((event) => {
        const picked = pick(event);
        if (picked !== undefined) waiting.resolve(picked);
      }),
      onAbort(signal, () => waiting.resolve(undefined)),
      ...(within === undefined ? [] : [after(within, () => waiting.resolve(undefined))]),
    ];
    try {
      return await waiting.promise;
    } finally {
      for (const stop of stops) stop();
    }
  }

  /** Calls the handlers that were subscribed when it began and still are when their turn comes. */
  emit(event: Event): void {
    for (const subscription of Array.from(this.#subscriptions)) {
      if (!this.#subscriptions.has(subscription)) continue;
      try {
        subscription.handler(event);
      } catch (error) {
        this.#onError(error);
      }
    }
  }

  dispose(): void {
    this.#subscriptions.clear();
  }
}
