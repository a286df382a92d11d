import type { Unsubscribe } from './topic.ts';

/** Runs the handler when the signal aborts, at once if it already has. */
export function onAbort(
  signal: AbortSignal | undefined,
  handler: (reason: unknown) => void,
): Unsubscribe {
  if (!signal) return () => undefined;
  const listener = (): void => handler(signal.reason);
  if (signal.aborted) listener();
  else signal.addEventListener('abort', listener, { once: true });
  return () => signal.removeEventListener('abort', listener);
}

/** The outcome of what is pending, unless the signal aborts first: then it fails with the reason. */
export function untilAborted<Value>(
  pending: Promise<Value>,
  signal: AbortSignal | undefined,
  errorOf: (reason: unknown) => unknown = (reason) => reason,
): Promise<Value> {
  if (!signal) return pending;
  const { promise, resolve, reject } = Promise.withResolvers<Value>();
  const forgetSignal = onAbort(signal, (reason) => reject(errorOf(reason)));
  pending.then(resolve, reject).finally(forgetSignal);
  return promise;
}
