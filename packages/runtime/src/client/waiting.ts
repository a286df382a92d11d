import { onAbort, untilAborted, type Topic, type Unsubscribe } from '@zorlen/core';
import { OperationAbortedError } from '../contracts/operation-errors.ts';

export interface WaitOptions {
  /** Aborting ends the wait, or the subscription. */
  readonly signal?: AbortSignal | undefined;
}

/** The outcome of what is pending, unless its caller leaves first. */
export function waitWithAbort<Value>(
  pending: Promise<Value>,
  signal: AbortSignal | undefined,
): Promise<Value> {
  return untilAborted(pending, signal, () => new OperationAbortedError());
}

/** Subscribes until the signal aborts. */
export function subscribe<Event>(
  topic: Topic<Event>,
  handler: (event: Event) => void,
  { signal }: WaitOptions = {},
): Unsubscribe {
  const leave = topic.subscribe(handler);
  const forgetSignal = onAbort(signal, leave);
  return () => {
    forgetSignal();
    leave();
  };
}

/** A failure that its caller may leave unheard. */
export function failedQuietly(reason: unknown): Promise<never> {
  const failure = Promise.reject(reason);
  failure.catch(() => undefined);
  return failure;
}

/** Callers that wait for the same outcome. Each is settled once, by whatever comes first. */
export class Waiters<Outcome> {
  readonly #waiting = new Set<PromiseWithResolvers<Outcome>>();

  wait({ signal }: WaitOptions = {}): Promise<Outcome> {
    const waiter = Promise.withResolvers<Outcome>();
    this.#waiting.add(waiter);
    const outcome = waitWithAbort(waiter.promise, signal);
    // Some callers of an update don't care how it ends.
    outcome.catch(() => this.#waiting.delete(waiter));
    return outcome;
  }

  resolve(outcome: Outcome): void {
    for (const waiter of this.#takeAll()) waiter.resolve(outcome);
  }

  reject(error: unknown): void {
    for (const waiter of this.#takeAll()) waiter.reject(error);
  }

  #takeAll(): PromiseWithResolvers<Outcome>[] {
    const waiters = [...this.#waiting];
    this.#waiting.clear();
    return waiters;
  }
}
