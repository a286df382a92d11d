// This file loads nothing, so that the first thread can start before the services host has loaded what it needs itself.
import { Worker } from 'node:worker_threads';

const MOST_IDLE = 2; // as many as a page and its saved parameters need

/** Threads that bundle for no kernel host now. To load another one takes longer than a bundle. */
const idle: Worker[] = [];

/** Has a thread ready for the next kernel host. */
export function prepareBundlingThread(): void {
  if (idle.length > 0) return;
  const { QIV_COMPILE_CACHE_DIR: cache, ...environment } = process.env;
  const thread = new Worker(new URL('bundling-thread.ts', import.meta.url), {
    env: { ...environment, ...(cache && { NODE_COMPILE_CACHE: cache }) },
  });
  thread.unref();
  // The thread's kernel host then bundles by itself.
  thread.on('error', (error) => console.error('[services] A bundler has failed.', error));
  thread.once('exit', () => {
    const index = idle.indexOf(thread);
    if (index !== -1) idle.splice(index, 1);
  });
  idle.push(thread);
}

export function takeBundlingThread(): Worker {
  prepareBundlingThread();
  const thread = idle.pop()!;
  prepareBundlingThread();
  return thread;
}

/** Keeps a thread that is done, or has it end. */
export function returnBundlingThread(thread: Worker): void {
  if (idle.length < MOST_IDLE) idle.push(thread);
  else thread.postMessage('end', []);
}
