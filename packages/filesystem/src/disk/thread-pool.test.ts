/*
 * Compares counts of message ports before and after an idle pool starts.
 */
import { expect, test } from 'vitest';
import { ThreadPool } from './thread-pool.ts';

test('threads that were started and have had no work yet keep no process alive', () => {
  // Node.js lists only what keeps the event loop alive, so unreferenced ports don't count.
  const ports = () =>
    process.getActiveResourcesInfo().filter((kind) => kind === 'MessagePort').length;
  const before = ports();
  new ThreadPool(new URL('writes/many-files-thread.ts', import.meta.url), 2).start();
  expect(ports()).toBe(before);
});
