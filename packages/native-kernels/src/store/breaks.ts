import { setImmediate as nextTurn } from 'node:timers/promises';

const LONGEST_STRETCH = 8; // milliseconds, half a frame

/**
 * Gives a function to be awaited between synchronous pieces of work, so that others get their turn. Thousands of small
 * files are read and written several times as fast in this way as through Node.js's thread pool.
 */
export function createBreaks(signal: AbortSignal | undefined): () => Promise<void> {
  let begun = performance.now();
  return async () => {
    if (performance.now() - begun < LONGEST_STRETCH) return;
    await nextTurn();
    signal?.throwIfAborted();
    begun = performance.now();
  };
}
