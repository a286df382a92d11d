/*
 * Runs a conversion in a thread of its own and turns what comes back into a result or an
 * AssimpError. While it runs, the thread may ask for files that the model refers to, and the
 * answers go back under the id of the question.
 */
import { codeOf, messageOf } from '@zorlen/core';
import { runThreadTask, type HostThread } from '@zorlen/runtime/kernel-services';
import { AssimpError, type AssimpBackend, type ResolveFile } from './contract.ts';
import type { ConversionData, ResolveAnswer, ThreadMessage } from './thread-messages.ts';

/** Text formats are read with their whole text in memory. */
const HEAP_MEGABYTES = 4096;

/**
 * The resolver and the signal are kept on this side, because worker data is cloned and functions
 * can't be.
 */
export const convertInThread: AssimpBackend['convert'] = async (
  files,
  { resolve, signal, ...options },
) => {
  try {
    return await runThreadTask(new URL('conversion-thread.ts', import.meta.url), {
      workerData: { files, options } satisfies ConversionData,
      heapMegabytes: HEAP_MEGABYTES,
      signal,
      hear(data, thread) {
        const message = data as ThreadMessage;
        if (message.type === 'converted') return message.result;
        if (message.type === 'failed') throw new AssimpError(message.code, message.message);
        void answer(message, resolve, thread);
        return undefined;
      },
    });
  } catch (error) {
    // After an abort the caller gets the signal's own reason, whatever error the thread ended
    // with.
    signal?.throwIfAborted();
    throw error instanceof AssimpError ? error : failureOfThread(error);
  }
};

async function answer(
  { id, name }: Extract<ThreadMessage, { type: 'resolve' }>,
  resolve: ResolveFile | undefined,
  thread: HostThread,
): Promise<void> {
  const tell = (found: ResolveAnswer) => thread.postMessage(found, []);
  try {
    // Without a resolver the answer still goes out with no bytes, or the thread would wait for it
    // forever.
    tell({ id, bytes: await resolve?.(name) });
  } catch (error) {
    tell({ id, error });
  }
}

function failureOfThread(cause: unknown): AssimpError {
  return codeOf(cause) === 'ERR_WORKER_OUT_OF_MEMORY'
    ? new AssimpError('LIMIT_EXCEEDED', 'The model needs more memory than there is.', { cause })
    : new AssimpError('CONVERSION_FAILED', messageOf(cause), { cause });
}
