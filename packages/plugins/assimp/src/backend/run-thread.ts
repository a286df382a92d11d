import { onAbort } from '@zorlen/core';
import { startHostThread, type HostThread } from '@zorlen/runtime/kernel-services';
import { AssimpError } from './contract.ts';

/** Text formats are read with their whole text in memory. */
const HEAP_MEGABYTES = 4096;

export interface ThreadTask<Answer> {
  readonly entry: URL;
  readonly workerData: unknown;
  readonly signal: AbortSignal | undefined;
  /** Gives the answer, or nothing when the thread only asks for something. What it throws is the task's failure. */
  hear(message: unknown, thread: HostThread): Answer | undefined;
}

/**
 * Runs a module in a thread of its own until it has answered. Libraries that read models don't wait for anything, so
 * ending the thread is the only way to stop them, and a model that is too large for the memory costs the thread and not
 * the host.
 */
export async function runThread<Answer>(task: ThreadTask<Answer>): Promise<Answer> {
  const { entry, workerData, signal, hear } = task;
  signal?.throwIfAborted();
  const thread = startHostThread(entry, { workerData, heapMegabytes: HEAP_MEGABYTES });
  const { promise, resolve, reject } = Promise.withResolvers<Answer>();
  const forgetSignal = onAbort(signal, reject);
  thread.onMessage((message) => {
    try {
      const answer = hear(message, thread);
      if (answer !== undefined) resolve(answer);
    } catch (error) {
      reject(error);
    }
  });
  void thread.ended.then((error) => reject(failureOf(error)));
  try {
    return await promise;
  } finally {
    forgetSignal();
    void thread.terminate();
  }
}

function failureOf(cause: NodeJS.ErrnoException | undefined): AssimpError {
  return cause?.code === 'ERR_WORKER_OUT_OF_MEMORY'
    ? new AssimpError('LIMIT_EXCEEDED', 'The model needs more memory than there is.', { cause })
    : new AssimpError('CONVERSION_FAILED', cause?.message ?? 'The conversion ended early.', {
        cause,
      });
}
