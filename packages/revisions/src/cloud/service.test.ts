/*
 * Runs the watch for moves with fake timers and a replaced `fetch`, to count its requests when
 * answers take no time.
 */
import { getEventListeners } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createCloudService } from './service.ts';

test.each([
  ['is down', () => new Response('{}', { status: 503, headers: { 'retry-after': '0' } })],
  ['has nothing to tell', () => Response.json({ nextSequence: 1, events: [] })],
])('a cloud that %s and says so at once is asked once a second', async (_what, answer) => {
  vi.useFakeTimers();
  const fetching = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => answer());
  onTestFinished(() => {
    vi.useRealTimers();
    fetching.mockRestore();
  });
  const cloud = createCloudService(() => ({ origin: 'https://api.example.org', token: 'token' }));
  const watching = new AbortController();
  const { signal } = watching;
  const moved = vi.fn<() => Promise<void>>();
  const watched = cloud.watchMoves({
    projectId: 'project',
    moved,
    refused: () => expect.fail(),
    signal,
  });
  await vi.advanceTimersByTimeAsync(10_500);
  // Requests go out at 0, 1, 2 and so on up to 10 seconds, which makes 11 by 10.5 seconds.
  expect(fetching).toHaveBeenCalledTimes(11);
  // The pause under way holds the one listener. More would mean that finished pauses leave theirs
  // on the signal, which lives as long as the watch.
  expect(getEventListeners(signal, 'abort')).toHaveLength(1);
  watching.abort();
  await watched;
  expect(getEventListeners(signal, 'abort')).toEqual([]);
  expect(moved).not.toHaveBeenCalled();
});
