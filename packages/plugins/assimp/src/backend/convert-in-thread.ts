import type { HostThread } from '@zorlen/runtime/kernel-services';
import { AssimpError, type AssimpBackend, type ResolveFile } from './contract.ts';
import { runThread } from './run-thread.ts';
import type { ConversionData, ResolveAnswer, ThreadMessage } from './thread-messages.ts';

export const convertInThread: AssimpBackend['convert'] = async (
  files,
  { resolve, signal, ...options },
) =>
  runThread({
    entry: new URL('conversion-thread.ts', import.meta.url),
    workerData: { files, options } satisfies ConversionData,
    signal,
    hear(data, thread) {
      const message = data as ThreadMessage;
      if (message.type === 'converted') return { files: message.files };
      if (message.type === 'failed') throw new AssimpError(message.code, message.message);
      void answer(message, resolve, thread);
      return undefined;
    },
  });

async function answer(
  { id, name }: Extract<ThreadMessage, { type: 'resolve' }>,
  resolve: ResolveFile | undefined,
  thread: HostThread,
): Promise<void> {
  const tell = (found: ResolveAnswer) => thread.postMessage(found, []);
  try {
    tell({ id, bytes: await resolve?.(name) });
  } catch (error) {
    tell({ id, error });
  }
}
