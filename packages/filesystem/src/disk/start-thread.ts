import { getCompileCacheDir } from 'node:module';
import { dirname } from 'node:path';
import { Worker, type WorkerOptions } from 'node:worker_threads';

/**
 * Starts a thread with the compile cache of this process, which it would only take from its environment. That spares it
 * two thirds of its start.
 */
export function startThread(program: URL, options: WorkerOptions = {}): Worker {
  const cache = getCompileCacheDir(); // a folder for this version of Node.js in the one that was named
  return new Worker(program, {
    ...options,
    ...(cache !== undefined && { env: { ...process.env, NODE_COMPILE_CACHE: dirname(cache) } }),
  });
}
