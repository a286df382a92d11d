/*
 * Covers the steps around applying a changeset, with no provider involved: cutting it into pieces,
 * ordering by phase, summing up outcomes and shaping single entries. The written bytes are all
 * zero, since only their number matters to the cuts.
 */
import type { ChangesetEntry, EntryReceipt } from '@zorlen/types';
import { expect, test } from 'vitest';
import { changesetReceipt, splitChangeset, toBatchEntry } from './changeset.ts';

const MEGABYTE = 1024 * 1024;

function write(path: string, size = 1, phase?: number): ChangesetEntry {
  const entry = { op: 'write', path, data: new Uint8Array(size) } as const;
  return phase === undefined ? entry : { ...entry, phase };
}

// A piece takes 256 entries, so 300 leave 44 for the next. Two entries of 20 MiB would pass 32 MiB
// together and are parted, while one of 40 MiB still gets a piece, alone.
test.each([
  ['by their number', Array.from({ length: 300 }, (_, index) => write(`${index}`)), [256, 44]],
  ['by their bytes', [write('a', 20 * MEGABYTE), write('b', 20 * MEGABYTE)], [1, 1]],
  ['around a large one', [write('a'), write('b', 40 * MEGABYTE), write('c')], [1, 1, 1]],
  ['not at all', [], []],
])('cuts entries %s', (_, entries, lengths) => {
  expect(splitChangeset(entries).map((piece) => piece.length)).toEqual(lengths);
});

test('orders entries by phase and keeps their order within one', () => {
  const [piece] = splitChangeset([
    write('a', 1, 2),
    write('b'),
    write('c', 1, 1),
    write('d', 1, 0),
  ]);
  // 'b' names no phase and counts as 0, so it ties with 'd' and stays ahead of it.
  expect(piece?.map((entry) => entry.op === 'write' && entry.path)).toEqual(['b', 'd', 'c', 'a']);
});

test.each<[EntryReceipt['outcome'][], string]>([
  [['applied', 'applied'], 'applied'],
  [[], 'applied'],
  [['applied', 'failed'], 'partially-applied'],
  [['uncertain', 'failed'], 'potentially-applied'],
  [['failed', 'skipped'], 'known-not-applied'],
])('sums up %j as "%s"', (outcomes, state) => {
  expect(changesetReceipt(outcomes.map((outcome) => ({ outcome }))).state).toBe(state);
});

test('gives a provider its own paths, bytes for text, and nothing still to come', () => {
  // The phase must be gone from the result, and 'ä' must arrive as its UTF-8 bytes.
  const entry = { op: 'write', path: 'a', data: 'ä', mode: '100755', phase: 3 } as const;
  expect(toBatchEntry(entry, 'base/a')).toEqual({
    op: 'write',
    path: 'base/a',
    data: new TextEncoder().encode('ä'),
    mode: '100755',
  });
  expect(() => toBatchEntry({ ...entry, data: new ReadableStream() }, 'a')).toThrow(
    new TypeError('A streamed write must be staged before it is batched.'),
  );
  expect(() => toBatchEntry({ op: 'move', from: 'a', to: 'b' }, 'a')).toThrow(
    new TypeError("Move to 'b' has no resolved target."),
  );
});
