/*
 * Covers how raw values are sorted into readable frames, version mismatches and errors that can be
 * sent back. The first two tables go through `isWireMessage`, the last through `unreadableAnswer`,
 * which takes the frames that the former refuses.
 */
import { expect, test, vi } from 'vitest';
import { isWireMessage, unreadableAnswer } from './wire-frames.ts';

// The key `d` must be present even when it holds `undefined`. With `o: 0` a result needs `e`, so
// `d` alone doesn't do.
test.each([
  [{ v: 1, k: 'sn', i: 's4', d: undefined }, true],
  [{ v: 1, k: 'sn', i: 's4' }, false],
  [{ v: 1, k: 'rs', i: 'c1', o: 0, e: { m: 'gone', c: 'X' } }, true],
  [{ v: 1, k: 'rs', i: 'c1', o: 0, d: 4 }, false],
  [{ v: 1, k: 'su', i: '' }, false],
  [{ v: 1, k: 'zz', i: 'c1' }, false],
  [null, false],
  ['lk', false],
])('%o is a readable frame: %s', (value, isReadable) => {
  expect(isWireMessage(value)).toBe(isReadable);
});

// A missing version counts as a mismatch, but an unknown kind or a bad frame of the right version
// reports nothing.
test.each([
  [
    { v: 2, k: 'rs', i: 'c1' },
    { expected: 1, received: 2, kind: 'rs' },
  ],
  [{ k: 'lk' }, { expected: 1, received: undefined, kind: 'lk' }],
  [{ v: 2, k: 'zz', i: 'c1' }, undefined],
  [{ v: 1, k: 'rs' }, undefined],
  [[], undefined],
])('%o reports the version mismatch %o', (value, mismatch) => {
  const report = vi.fn();
  expect(isWireMessage(value, report)).toBe(false);
  expect(report.mock.calls).toEqual(mismatch ? [[mismatch]] : []);
});

const unsupported = (version: string) => ({
  m: `Wire version ${version} is not supported; expected 1.`,
  c: 'WIRE_VERSION_UNSUPPORTED',
});

// Unlike the mismatch report, an answer doesn't need a known kind, only a string `k` and a
// non-empty string `i`. `String()` would throw on the record whose `toString` is a number.
test.each([
  [
    { v: 1, k: 'sn', i: 's4' },
    { m: 'Unreadable "sn" wire frame.', c: 'FRAME_UNREADABLE' },
  ],
  [{ v: 2, k: 'rs', i: 'c1' }, unsupported('2')],
  [{ v: 2, k: 'zz', i: 'c1' }, unsupported('2')],
  [{ k: 'rs', i: 'c1' }, unsupported('undefined')],
  [{ v: { toString: 1 }, k: 'rs', i: 'c1' }, unsupported('[object Object]')],
  [{ v: 1, k: 'sn', i: '' }, undefined],
  [{ v: 1, k: 'sn', i: 4 }, undefined],
  [{ v: 1, i: 's4' }, undefined],
])('%o is settled with %o', (raw, error) => {
  expect(unreadableAnswer(raw)).toEqual(error && { k: raw.k, i: raw.i, e: error });
});
