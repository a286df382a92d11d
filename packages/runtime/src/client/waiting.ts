import type { Topic, Unsubscribe } from '@zorlen/core';
import { OperationAbortedError } from '../contracts/operation-errors.ts';

export interface WaitOptions {
  /** Aborting ends the wait, or the subscription. */
  readonly signal?: AbortSignal | undefined;
}

/** Runs the handler when the signal aborts, at once if it already has. */
export function onAbort(signal: AbortSignal | undefined, handler: () => void): Unsubscribe {
  if (signal?.aborted) handler();
  else signal?.addEventListener('abort', handler, { once: true });
  return () => signal?.removeEventListener('abort', handler);
}

/** The outcome of what is pending, unless the signal aborts first. */
export function waitWithAbort<Value>(
  pending: Promise<Value>,
  signal: AbortSignal | undefined,
  abortError: () => unknown = () => new OperationAbortedError(),
): Promise<Value> {
  if (!signal) return pending;
  const { promise, resolve, reject } = Promise.withResolvers<Value>();
  const forgetSignal = onAbort(signal, () => reject(abortError()));
  pending.then(resolve, reject).finally(forgetSignal);
  return promise;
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

/** Callers that wait for the same outcome. Each is settled once, by whatever comes first. */
export class Waiters<Outcome> {
  readonly #waiting = new Set<PromiseWithResolvers<Outcome>>();

  wait({ signal }: WaitOptions = {}): Promise<Outcome> {
    const waiter = Promise.withResolvers<Outcome>();
    this.#waiting.add(waiter);
    const outcome = waitWithAbort(waiter.promise, signal);
    // Not every caller of an update cares how it ends.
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
