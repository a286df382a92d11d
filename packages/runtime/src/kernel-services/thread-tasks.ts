import { onAbort } from '@zorlen/core';
import { startHostThread, type HostThread, type HostThreadOptions } from './host-threads.ts';

export interface ThreadTask<Answer> extends HostThreadOptions {
  readonly signal?: AbortSignal | undefined;
  /** Gives the answer, or nothing when the thread only asks for something. What it throws is the task's failure. */
  hear(message: unknown, thread: HostThread): Answer | undefined;
}

/**
 * Runs a module in a thread of its own until it has answered. Libraries that compute without waiting for anything can
 * be stopped only so, and what is too large for the memory costs the thread and not the host.
 */
export async function runThreadTask<Answer>(
  entry: URL,
  { signal, hear, ...options }: ThreadTask<Answer>,
): Promise<Answer> {
  signal?.throwIfAborted();
  const thread = startHostThread(entry, options);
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
  void thread.ended.then((error) =>
    reject(error ?? new Error('The thread ended before it had answered.')),
  );
  try {
    return await promise;
  } finally {
    forgetSignal();
    void thread.terminate();
  }
}
