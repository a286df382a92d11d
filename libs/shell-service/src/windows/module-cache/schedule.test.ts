/*
 * Plays the schedule against fake timers, so that idle delays pass at once and each build ends
 * only when the test resolves it or the schedule aborts it. The tests count how many builds have
 * begun after each stretch of time, which shows when the schedule holds back, starts over or gives
 * up.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPowerShellModuleCacheSchedule } from './schedule.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Builds that end when the test says so, or when they are stopped. */
function playBuilds(initial?: string) {
  const builds: ((cache: string | undefined) => void)[] = [];
  const schedule = createPowerShellModuleCacheSchedule<string>({
    initial,
    build(signal) {
      const { promise, resolve } = Promise.withResolvers<string | undefined>();
      builds.push(resolve);
      signal.addEventListener('abort', () => resolve(undefined));
      return promise;
    },
  });
  return { schedule, builds };
}

test('a launch stops a build, which begins anew once all launches were over for a while', async () => {
  const { schedule, builds } = playBuilds();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(builds).toHaveLength(0);
  schedule.start();
  await vi.advanceTimersByTimeAsync(2000);
  expect(builds).toHaveLength(1);
  // Three stopped builds are one more than the two failures allowed by default, so the fourth
  // build shows that an aborted build does not count as failed.
  for (let stops = 0; stops < 3; stops += 1) {
    const [release, other] = await Promise.all([schedule.claim(), schedule.claim()]);
    release();
    // A second call of the same release must not count for the other launch, which still holds
    // builds back for the next minute.
    release();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(builds).toHaveLength(stops + 1);
    other();
    await vi.advanceTimersByTimeAsync(9999);
    expect(builds).toHaveLength(stops + 1);
    await vi.advanceTimersByTimeAsync(1);
    expect(builds).toHaveLength(stops + 2);
  }
  builds.at(-1)!('cache');
  await schedule.settled();
  expect(schedule.current()).toBe('cache');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(builds).toHaveLength(4);
});

test('nothing is built twice, nor more often than it may fail', async () => {
  const built = playBuilds('old');
  built.schedule.start();
  const failing = playBuilds();
  failing.schedule.start();
  // The first round fails the build begun at 0 ms, the second the one begun 10 seconds later.
  // After that no build begins, and the later rounds only resolve a promise that is already
  // settled.
  for (let round = 0; round < 5; round += 1) {
    await vi.advanceTimersByTimeAsync(10_000);
    failing.builds.at(-1)!(undefined);
  }
  expect([built.builds.length, failing.builds.length]).toEqual([0, 2]);
});
