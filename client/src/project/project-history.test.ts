import { expect, onTestFinished, test, vi } from 'vitest';
import { ProjectHistory } from './project-history.ts';

test('whoever deletes a file while the history is busy isn’t told that it stays out of it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const busy = { ask: () => new Promise(() => {}) } as unknown as ProjectHistory;
  const answer = ProjectHistory.prototype.isLeftOut.call(busy, 'plate.scad');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await answer).toBe(undefined);
});
