import type { RuntimeClient } from '@zorlen/runtime/client';
import { expect, test, vi } from 'vitest';
import { useDocument } from './use-document.ts';

test.for([
  ['comes back', false],
  ['never comes back', true],
] as const)('a model that nobody waits for and that %s', async ([, hangs], { onTestFinished }) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const evaluation = hangs ? new Promise<never>(() => undefined) : Promise.resolve({});
  const document = { close: vi.fn(), evaluation: () => evaluation };
  const client = { open: () => document, terminate: vi.fn(async () => undefined) };
  const controller = new AbortController();
  const { signal } = controller;
  const used = useDocument(
    client as unknown as RuntimeClient,
    { path: 'a', parameters: undefined, signal },
    async () => {
      controller.abort(new Error('stopped'));
      signal.throwIfAborted();
    },
  );
  await expect(used).rejects.toThrow('stopped');
  await vi.runAllTimersAsync();
  // The model's host would never build anything again.
  expect(client.terminate).toHaveBeenCalledTimes(hangs ? 1 : 0);
  expect(document.close).toHaveBeenCalledTimes(hangs ? 0 : 1);
});
