/*
 * Drives a `HangWatch` with fake timers, through answered pings, silence and a late answer.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { HangWatch } from './hang-watch.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a page hangs once it has missed several pings, and recovers with its next answer', () => {
  const changes: boolean[] = [];
  let answers = true;
  const watch = new HangWatch(
    () => answers && watch.answered(),
    (hangs) => changes.push(hangs),
  );
  vi.advanceTimersByTime(60_000);
  assert.deepEqual(changes, []);
  answers = false;
  // Holds 20 pings. Five raise the count to 5, the sixth reports the hang, and the count then
  // grows past 5, so it is reported once.
  vi.advanceTimersByTime(60_000);
  assert.deepEqual([changes, watch.hangs], [[true], true]);
  watch.answered();
  assert.deepEqual([changes, watch.hangs], [[true, false], false]);
  watch.stop();
  assert.equal(vi.getTimerCount(), 0);
});
