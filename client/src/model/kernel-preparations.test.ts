/*
 * Runs prepareKernel against a stubbed page bridge and checks that a notice goes with its own
 * kernel alone.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { closeNotice, notice } from '../notice/state.ts';
import { followPreparations, prepareKernel } from './kernel-preparations.ts';

test('a failure is taken back once its own kernel is tried again, or ready', async () => {
  onTestFinished(() => {
    // Closing one notice may bring up another, so this goes on until none is left.
    while (notice.value) closeNotice();
    vi.unstubAllGlobals();
  });
  let hear = (_news: object): void => {};
  const isReady = new Set<string>();
  vi.stubGlobal('qivPage', {
    onKernelPreparation: (listener: typeof hear) => void (hear = listener),
    prepareKernel: async (kernel: string) =>
      isReady.has(kernel) ? { status: 'ready' } : { status: 'failed', message: `No ${kernel}.` },
  });
  followPreparations();
  await Promise.all(['Python', 'Slicer'].map(prepareKernel));
  expect(notice.value?.message).toBe('No Slicer.');
  isReady.add('Python');
  await prepareKernel('Python');
  // Python's second try took back only Python's failure.
  expect(notice.value?.message).toBe('No Slicer.');
  hear({ kernel: 'Slicer', state: { status: 'ready' } }); // an agent had it prepared
  // Slicer's failure goes without another prepareKernel call, by the news alone.
  expect(notice.value).toBeUndefined();
});
