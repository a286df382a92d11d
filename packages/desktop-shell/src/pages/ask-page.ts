import { randomUUID } from 'node:crypto';
import type { ShellWindow, WindowEvents } from '../contract.ts';
import type { PageChannels } from './page-channels.ts';

const FAILURES: (keyof WindowEvents)[] = ['gone', 'navigated'];

/**
 * Has the page's bridge do something. Gives nothing when the person closes the window or the signal aborts, and rejects
 * when the page is lost otherwise.
 */
export async function askPage(
  channels: PageChannels,
  page: ShellWindow,
  channel: string,
  value: unknown,
  signal?: AbortSignal,
): Promise<unknown> {
  if (signal?.aborted) return undefined;
  const id = randomUUID();
  page.post(channel, { id, value });
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  const fail = () => reject(new Error('The page went away before it answered.'));
  const stopListening = channels.on('~answer', (from, answer) => {
    const { id: answered, value, error } = (answer ?? {}) as Record<string, unknown>;
    if (from !== page || answered !== id) return;
    if (typeof error === 'string') reject(new Error(error));
    else resolve(value);
  });
  const cancel = () => resolve(undefined);
  const withdraw = () => {
    cancel();
    try {
      page.post('~withdraw', id);
    } catch {
      // The page is gone, and the question with it.
    }
  };
  signal?.addEventListener('abort', withdraw);
  for (const event of FAILURES) page.once(event, fail);
  page.once('closed', cancel);
  return promise.finally(() => {
    stopListening();
    signal?.removeEventListener('abort', withdraw);
    for (const event of FAILURES) page.off(event, fail);
    page.off('closed', cancel);
  });
}
