/*
 * Runs small trees through reading, writing, template matching and comparison by pointer. In the
 * table of writes the last column is either the resulting tree or an error message, and its type
 * picks the check. The rows settle the edge cases that callers lean on: absent list items, escaped
 * slashes and tildes, inherited names and the empty pointer.
 */
import type { JsonObject, JsonValue } from '@zorlen/core';
import { expect, test } from 'vitest';
import { changedFieldPointers, concretePointers, setPointer, valueAtPointer } from './pointers.ts';

// An index counts only in its plain form, so "/a/00" finds nothing although Number('00') is 0.
// "/toString" finds nothing because inherited members aren't read.
test.for<[tree: JsonObject, pointer: string, value: JsonValue | undefined]>([
  [{ a: [5] }, '', undefined],
  [{ a: [5] }, '/a/0', 5],
  [{ a: [5] }, '/a/1', undefined],
  [{ a: [5] }, '/a/00', undefined],
  [{}, '/toString', undefined],
  [{ 'a/b': { '~': null } }, '/a~1b/~0', null],
])('reads of %j at "%s": %j', ([tree, pointer, value]) => {
  expect(valueAtPointer(tree, pointer)).toEqual(value);
});

test.for<[tree: JsonObject, pointer: string, written: JsonObject | string]>([
  [{}, '/a/b', { a: { b: 9 } }],
  [{ a: [{ b: 1, c: 2 }] }, '/a/0/b', { a: [{ b: 9, c: 2 }] }],
  [{}, '', 'Parameter pointer is invalid.'],
  [{}, 'a', 'Parameter pointer is invalid.'],
  [{ a: 3 }, '/a/b', 'Parameter pointer crosses a non-object value.'],
  [{ a: null }, '/a/b', 'Parameter pointer crosses a non-object value.'],
  [{ a: [0] }, '/a/1', 'Parameter pointer addresses an absent array item.'],
  [{ a: [0] }, '/a/-', 'Parameter pointer addresses an absent array item.'],
  [{ a: [0] }, '/a/1/b', 'Parameter pointer crosses an absent array item.'],
])('writes into %j at "%s": %j', ([tree, pointer, written]) => {
  const before = structuredClone(tree);
  const write = () => setPointer(tree, pointer, 9);
  if (typeof written === 'string') {
    expect(write).toThrow(expect.objectContaining({ code: 'INVALID_POINTER', message: written }));
  } else {
    expect(write()).toEqual(written);
  }
  // The input must be unchanged after a refused write as well as after a successful one.
  expect(tree).toEqual(before);
});

test('writes a member called __proto__ like any other', () => {
  const tree = setPointer({}, '/__proto__/x', 1);
  // JSON shows own members only, so this fails if the write sets a prototype instead.
  expect(JSON.stringify(tree)).toBe('{"__proto__":{"x":1}}');
  expect(JSON.stringify(setPointer(tree, '/a', 2))).toBe('{"__proto__":{"x":1},"a":2}');
  expect('x' in {}).toBe(false);
});

// The third hole has no d and is left out, but "/width" comes back from an empty tree because it
// has no star.
test.for<[tree: JsonValue, template: string, pointers: string[]]>([
  [{ holes: [{ d: 1 }, { d: 2 }, {}] }, '/holes/*/d', ['/holes/0/d', '/holes/1/d']],
  [{ holes: {} }, '/holes/*/d', []],
  [{ 'a/b': [[1], [2, 3]] }, '/a~1b/*/1', ['/a~1b/1/1']],
  [{}, '/width', ['/width']],
])('finds in %j for "%s": %j', ([tree, template, pointers]) => {
  expect(concretePointers(tree, template)).toEqual(pointers);
});

test('names the fields that differ', () => {
  const from = { a: 1, b: { c: 1, d: 2 }, e: [1], f: { g: 1 }, same: { h: 1 } };
  const to = { a: 1, b: { c: 1, d: 3 }, e: [1, 2], 'x/y': 1, same: { h: 1 } };
  // e is one field although only its second item is new, while the vanished f is followed down to
  // its member.
  expect(changedFieldPointers(from, to)).toEqual(['/b/d', '/e', '/f/g', '/x~1y']);
});
