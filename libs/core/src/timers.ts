// Timers that keep no process alive.

import { onAbort } from './aborts.ts';

/** Timers count to this many milliseconds; a longer delay would fire at once. */
const longestDelay = 2 ** 31 - 1;

/** Returns a function that calls it off. */
export function after(milliseconds: number, task: () => void): () => void {
  const timer = setTimeout(task, Math.min(milliseconds, longestDelay));
  letProcessEnd(timer);
  return () => clearTimeout(timer);
}

/** Returns a function that ends it. */
export function every(milliseconds: number, task: () => void): () => void {
  const timer = setInterval(task, Math.min(milliseconds, longestDelay));
  letProcessEnd(timer);
  return () => clearInterval(timer);
}

/** Waits so long, or until the signal aborts. */
export async function pause(milliseconds: number, signal?: AbortSignal): Promise<void> {
  const over = Promise.withResolvers<void>();
  const callOff = after(milliseconds, over.resolve);
  const forgetSignal = onAbort(signal, () => over.resolve());
  await over.promise;
  callOff();
  forgetSignal();
}

/** Waits until the promise settles, but no longer than this. */
export async function waitAtMost(milliseconds: number, promise: Promise<unknown>): Promise<void> {
  const late = Promise.withResolvers<void>();
  const callOff = after(milliseconds, late.resolve);
  try {
    await Promise.race([promise, late.promise]);
  } finally {
    callOff();
  }
}

/** A page's timers are numbers, and a page ends without asking them. */
function letProcessEnd(timer: unknown): void {
  (timer as { unref?: () => void }).unref?.();
}
