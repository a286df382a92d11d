/*
 * Checks when `watchLiveness` calls `expire`, on fake timers and a clock that `frozen` can push
 * ahead without firing any of them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { watchLiveness } from './liveness.ts';

const timeout = 8000;
let frozen: number;

beforeEach(() => {
  vi.useFakeTimers();
  // Taken before the spy is set, so that the mock reads the faked clock and doesn't call itself.
  const clock = performance.now.bind(performance);
  frozen = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => clock() + frozen);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

function watch() {
  const expire = vi.fn();
  return { expire, ...watchLiveness({ timeout, expire }) };
}

test('silence expires the channel, but only after a first message', () => {
  const { heard, expire, stop } = watch();
  vi.advanceTimersByTime(10 * timeout);
  // Two waits of 7999 stay just short, as `heard` starts the count anew; the third lasts the full
  // 8000.
  for (const wait of [timeout - 1, timeout - 1, timeout]) {
    expect(expire).not.toHaveBeenCalled();
    heard();
    vi.advanceTimersByTime(wait);
  }
  expect(expire).toHaveBeenCalledOnce();
  stop();
  expect(vi.getTimerCount()).toBe(0);
});

// The gap defaults to 8000 / 4 = 2000, and only a greater delay is pardoned.
test.each([
  ['a short delay is no excuse', 2000, 0],
  ['a process that stood still is pardoned once for each silence', 2001, 1],
])('%s', (_case, delay, pardons) => {
  const { heard, expire } = watch();
  for (let silence = 0; silence <= pardons; silence += 1) {
    heard();
    vi.advanceTimersByTime(timeout - 1);
    frozen += delay; // the clock went on, and the due timer fires late
    vi.advanceTimersByTime(1);
    expect(expire).toHaveBeenCalledTimes(1 - pardons);
  }
  vi.advanceTimersByTime(timeout);
  expect(expire).toHaveBeenCalledOnce();
});
