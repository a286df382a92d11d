/*
 * Tests the stall bound with a clock moved by hand, so that nothing waits in real time. One case
 * fires the timer twice on a silent stream, the other gets its event at once, and both check that
 * no timer stays armed.
 */
import { expect, test } from 'vitest';
import { nextWithin, type SessionClock } from './next-within.ts';

/** A clock that a test moves. A timer fires at the latest of the times that are set at once. */
function movedClock() {
  let now = 0;
  let timer: (() => void) | undefined;
  const clock: SessionClock = {
    now: () => now,
    setTimeout: (task) => (timer = task),
    clearTimeout: () => (timer = undefined),
  };
  return {
    clock,
    fireAt(time: number) {
      now = time;
      timer?.();
    },
    isArmed: () => timer !== undefined,
  };
}

const silent = (): AsyncIterator<string> => ({
  // Never settles, so only the timer can end the race in nextWithin.
  next: () => new Promise(() => undefined),
  return: async () => ({ done: true, value: undefined }),
});

test('a stream that says nothing for too long is given up, but not because the computer slept', async () => {
  const { clock, fireAt, isArmed } = movedClock();
  let stalls = 0;
  const rearm = { used: false };
  const wait = () =>
    nextWithin({
      iterator: silent(),
      bound: { clock, milliseconds: 1500 },
      onStall: () => (stalls += 1),
      rearm,
    });
  const waiting = wait();
  // Armed at 0, the timer is due at 1500, and 3000 is 1500 past that. This spends the one rearm
  // and sets a new timer due at 4500, which 6000 misses by 1500 again.
  fireAt(3000); // a whole bound late
  expect(stalls).toBe(0);
  fireAt(6000); // and again, which can't be sleep each time
  await expect(waiting).rejects.toMatchObject({
    code: 'MODEL_STREAM_STALLED',
    message: 'The model sent nothing for 1.5 s; resume the turn.',
  });
  expect([stalls, isArmed()]).toEqual([1, false]);
});

test('an event in time leaves no timer behind', async () => {
  const { clock, isArmed } = movedClock();
  const iterator = ['event'][Symbol.iterator]() as never;
  const next = { next: async () => (iterator as Iterator<string>).next() };
  const bound = { clock, milliseconds: 1 };
  const options = { iterator: next, bound, onStall: () => undefined, rearm: { used: false } };
  expect(await nextWithin(options)).toEqual({ done: false, value: 'event' });
  expect(isArmed()).toBe(false);
});
