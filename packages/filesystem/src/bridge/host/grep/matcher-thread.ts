/*
 * Gives each search a channel to a worker thread, and keeps one released thread in `idle` for the
 * next search. Opening empties that slot or starts a thread; releasing fills it again, with a
 * timer that ends the thread if nobody takes it.
 */
import type { Worker } from 'node:worker_threads';
import { after } from '@zorlen/core';
import { startThread } from '../../../disk/start-thread.ts';
import type { OpenMatcherChannel } from './line-matcher.ts';

/** Starting a thread takes longer than most searches, and one is seldom the last. */
const IDLE_MILLISECONDS = 60_000;

/** Waits for the next search. */
let idle: { readonly thread: Worker; callOffEnd(): void } | undefined;

export const openMatcherThread: OpenMatcherChannel = ({ onMessage, onError }) => {
  const thread = takeIdle() ?? startThread(new URL('grep-worker.ts', import.meta.url));
  thread.on('message', onMessage);
  thread.on('error', onError);
  return {
    post: (requests) => thread.postMessage(requests, []),
    async computingTime() {
      const { user, system } = await thread.cpuUsage();
      // Both times are in microseconds: 1500 and 500 make 2 milliseconds.
      return (user + system) / 1000;
    },
    terminate: () => void thread.terminate(),
    release() {
      thread.off('message', onMessage);
      thread.off('error', onError);
      // Searches side by side may each release a thread, and the slot holds one, so the earlier
      // one ends.
      void takeIdle()?.terminate();
      thread.unref(); // it keeps no process alive
      const callOffEnd = after(IDLE_MILLISECONDS, () => void takeIdle()?.terminate());
      idle = { thread, callOffEnd };
    },
  };
};

function takeIdle(): Worker | undefined {
  const taken = idle;
  idle = undefined;
  taken?.callOffEnd();
  taken?.thread.ref();
  return taken?.thread;
}
