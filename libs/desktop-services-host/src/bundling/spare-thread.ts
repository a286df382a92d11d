// Loads nothing, so that the first thread can start before the services host has loaded what it needs itself.
import { Worker } from 'node:worker_threads';

const RESPITE_MILLISECONDS = 3000; // the first model needs the processors more than the next thread does

let spare: Worker | undefined;

/** Has a thread ready that bundles for the next kernel host: loading it takes longer than a bundle. */
export function prepareBundlingThread(): void {
  if (spare) return;
  const { QIV_COMPILE_CACHE_DIR: cache, ...environment } = process.env;
  const thread = new Worker(new URL('bundling-thread.ts', import.meta.url), {
    env: { ...environment, ...(cache && { NODE_COMPILE_CACHE: cache }) },
  });
  thread.unref();
  thread.once('exit', () => {
    if (spare === thread) spare = undefined;
  });
  spare = thread;
}

export function takeBundlingThread(): Worker {
  prepareBundlingThread();
  const thread = spare!;
  spare = undefined;
  setTimeout(prepareBundlingThread, RESPITE_MILLISECONDS).unref();
  return thread;
}
