/*
 * Checks that waits and handlers tied to an abort signal settle once and clean up after
 * themselves. Node.js lists the listeners of a signal, which shows whether a finished wait has let
 * go of it.
 */
import { getEventListeners } from 'node:events';
import { expect, test } from 'vitest';
import { onAbort, untilAborted } from './aborts.ts';

const never = new Promise<never>(() => undefined);

test('a wait ends with what comes first, and leaves no listener behind', async () => {
  const controller = new AbortController();
  const { signal } = controller;
  expect(await untilAborted(Promise.resolve(1), signal)).toBe(1);
  await expect(untilAborted(Promise.reject(new Error('gone')), signal)).rejects.toThrow('gone');
  expect(getEventListeners(signal, 'abort')).toEqual([]);

  const waiting = untilAborted(never, signal);
  controller.abort(new Error('enough'));
  await expect(waiting).rejects.toThrow('enough');
  // The signal has already aborted, so the wait is rejected before the resolved promise can
  // deliver its 1.
  await expect(untilAborted(Promise.resolve(1), signal)).rejects.toThrow('enough');
  await expect(untilAborted(never, signal, () => new Error('mine'))).rejects.toThrow('mine');
});

test('a handler hears of an abort once, also of an earlier one, unless it has left', () => {
  const controller = new AbortController();
  const heard: unknown[] = [];
  // The call at the end unsubscribes at once, before any abort.
  onAbort(controller.signal, () => heard.push('never'))();
  onAbort(controller.signal, (reason) => heard.push(reason));
  controller.abort('first');
  // A signal keeps its first reason, so this changes nothing for later handlers either.
  controller.abort('second');
  onAbort(controller.signal, (reason) => heard.push(`late ${reason}`));
  expect(heard).toEqual(['first', 'late first']);
});
