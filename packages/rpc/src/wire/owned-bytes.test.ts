/*
 * Pins the estimate of owned bytes to exact totals, for each sort of value and for shared, cyclic
 * and very deep ones.
 */
import { expect, test } from 'vitest';
import { estimateOwnedBytes } from './owned-bytes.ts';

const buffer = new ArrayBuffer(1024);
const record = { a: true };
const cyclic: Record<string, unknown> = { a: 1 };
// Counted once, the record comes to 13: one byte for the key "a", 8 for its number and 4 for the
// key "self".
cyclic['self'] = cyclic;

test.each([
  ['text of 1 to 4 bytes a character', 'aé€😀', 10],
  ['a lone surrogate', '\ud83d', 3],
  ['numbers', [1, 2n], 16],
  ['nothing', [null, undefined], 0],
  ['a record', record, 5],
  ['a record met twice', [record, record], 5],
  ['a record that holds itself', cyclic, 13],
  ['two views onto one buffer', [new Uint8Array(buffer, 0, 4), new DataView(buffer)], 1024],
  ['shared memory', new Uint8Array(new SharedArrayBuffer(16)), 16],
  ['a map', new Map([['key', 1]]), 11],
  ['a set', new Set(['ab']), 2],
  ['a date', new Date(), 8],
  ['a regular expression', /ab/gu, 4],
  ['a blob', new Blob(['abc']), 3],
])('%s', (_case, value, bytes) => {
  expect(estimateOwnedBytes(value)).toBe(bytes);
});

test('a value deeper than the call stack', () => {
  let deep: unknown[] = [1];
  // Array levels add no bytes themselves, so only the innermost number counts, as 8.
  for (let depth = 0; depth < 100_000; depth += 1) deep = [deep];
  expect(estimateOwnedBytes(deep)).toBe(8);
});
