/*
 * Checks each limit at its edge, once just within and once just beyond, and then that a copy keeps
 * its data intact.
 */
import { expect, test } from 'vitest';
import { assertBoundedJson, cloneBoundedJson } from './bounded-json.ts';

/**
 * The container counts as a node, so `[1, 2, 3]` makes 4. The outermost value has depth 0, which
 * puts the 1 of `[[1]]` at 2.
 */
const limits = { code: 'TEST', maximumNodes: 4, maximumDepth: 2, maximumCharacters: 6 };

test.for<[name: string, value: unknown, failure: string | undefined]>([
  ['as many nodes as allowed', [1, 2, 3], undefined],
  ['one node more', [1, 2, 3, 4], 'TEST_LIMIT'],
  ['as deep as allowed', [[1]], undefined],
  ['one level deeper', [[[1]]], 'TEST_LIMIT'],
  ['as many characters as allowed, keys counted', { abc: 'def' }, undefined],
  ['one character more', { abc: 'defg' }, 'TEST_STRING_LIMIT'],
  ['a getter', Object.defineProperty({}, 'a', { get: () => 1, enumerable: true }), 'TEST_NOT_JSON'],
  ['an instance', [new Map()], 'TEST_NOT_JSON'],
  ['a function', [() => 1], 'TEST_NOT_JSON'],
])('%s', ([, value, failure]) => {
  if (failure === undefined) expect(() => assertBoundedJson(value, limits)).not.toThrow();
  else expect(() => assertBoundedJson(value, limits)).toThrow(new Error(failure));
});

test('a copy is owned, and keeps a member named "__proto__" as data', () => {
  const value = JSON.parse('{"__proto__":{"a":1}}') as object;
  // The keys alone have 9 + 1 = 10 characters, more than the usual 6, so this limit is raised.
  const copy = cloneBoundedJson(value, { ...limits, maximumCharacters: 100 });
  expect(copy).not.toBe(value);
  expect(JSON.stringify(copy)).toBe('{"__proto__":{"a":1}}');
  expect(Object.getPrototypeOf(copy)).toBe(Object.prototype);
});
