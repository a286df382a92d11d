/*
 * Checks that pointers reach only own members and existing items, and that formatting and parsing
 * undo each other.
 */
import { expect, test } from 'vitest';
import { formatPointer, parsePointer, resolvePointer } from './json-pointer.ts';

const document = { 'a/b': { 'm~n': 1 }, items: ['x', 'y'], '': 2 };

test.for<[pointer: string, value: unknown]>([
  ['', document],
  ['/a~1b/m~0n', 1],
  ['/items/1', 'y'],
  ['/', 2],
  ['/items/01', undefined],
  ['/items/2', undefined],
  ['/items/-', undefined],
  ['/items/length', undefined],
  ['/toString', undefined],
  ['/__proto__', undefined],
  ['/a~2b', undefined],
  ['items', undefined],
])('"%s"', ([pointer, value]) => {
  expect(resolvePointer(document, pointer)).toBe(value);
});

test('segments survive being written and read', () => {
  // "~1" is written as "~01"; it comes back intact only because parsing replaces "~1" before "~0".
  const segments = ['a/b', '~1', '', '0'];
  expect(parsePointer(formatPointer(segments))).toEqual(segments);
});
