/*
 * Changes real built-in objects of the test process, then checks that the change is noticed and
 * undone, or refused at once where undoing would come too late.
 */
import { expect, test } from 'vitest';
import { haveBuiltInsChanged, protectBuiltIns, restoreBuiltIns } from './built-ins.ts';

const realm = globalThis as unknown as Record<string, unknown>;

test.each<[string, () => void]>([
  ['a replaced method', () => Object.assign(Array.prototype, { map: () => [] })],
  ['a replaced iterator', () => Object.assign(Array.prototype, { [Symbol.iterator]: null })],
  ['a replaced function', () => (Math.max = () => 7)],
  ['a removed function', () => Reflect.deleteProperty(JSON, 'parse')],
  ['an added method', () => Object.assign(String.prototype, { shout: () => '!' })],
  ['a replaced global name', () => (realm['Map'] = undefined)],
  ['an added global name', () => (realm['window'] = globalThis)],
  ['another way to write stacks', () => (Error.prepareStackTrace = () => '')],
])('%s is put back', (_, change) => {
  // Needed in each case: the snapshot is taken once, but restoreBuiltIns does nothing unless this
  // was called since the last restore.
  protectBuiltIns();
  expect(haveBuiltInsChanged()).toBe(false);
  change();
  // Kept for later, since expect itself may need what the case has just broken.
  const wasChanged = haveBuiltInsChanged();
  restoreBuiltIns();
  expect(wasChanged).toBe(true);
  expect(haveBuiltInsChanged()).toBe(false);
});

test('what could not be put back in time is refused', () => {
  protectBuiltIns();
  expect(() => Object.assign(Object.prototype, { extra: 1 })).toThrow('extra');
  expect(() => (realm['Promise'] = Array)).toThrow('Promise');
});
