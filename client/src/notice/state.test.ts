/*
 * Takes the shared notice state through one sequence, in which later notices cover the ends of two
 * exports.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { closeNotice, notice, showConfirmation, showEnd, showNotice } from './state.ts';

afterEach(() => vi.useRealTimers());

const told = () => notice.value?.message;

test('what was waited for comes back after other notices, until it is closed or taken back', () => {
  vi.useFakeTimers();
  const takeBack = showEnd('The export of lid.scad failed.');
  showEnd('Saved box.stl.');
  showConfirmation('The backup works.');
  expect(told()).toBe('The backup works.');
  vi.advanceTimersByTime(8000);
  expect(told()).toBe('Saved box.stl.');
  showNotice('A drawing has no shape.');
  showNotice('“w” is no number.');
  // The failed export is covered here, so taking it back changes nothing on the screen.
  takeBack();
  closeNotice();
  expect(told()).toBe('Saved box.stl.');
  // The same words replace the lasting notice, so one close is enough.
  showEnd('Saved box.stl.');
  closeNotice();
  expect(told()).toBeUndefined();
});
