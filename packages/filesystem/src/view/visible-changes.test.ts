/*
 * Pins down how changes are cut to what a consumer may see, for single events and for whole sets.
 * `isHidden` plays the access rule, and `setOf`, `changed` and `reset` build the inputs. Where an
 * input should pass untouched, the tests compare with `toBe`, so a copy with equal fields would
 * fail.
 */
import type { WatchChangeEntry, WatchChangeSet, WatchEvent } from '@zorlen/types';
import { expect, test } from 'vitest';
import { visibleEvent, visibleSet } from './visible-changes.ts';

/**
 * Matches whole segments, so `hidden` itself and all below it are hidden, while a name such as
 * `hidden2` is not.
 */
const isHidden = (path: string) => path.split('/').includes('hidden');

test.for<[event: WatchEvent, heard: WatchEvent | undefined]>([
  [{ type: 'change', path: 'hidden/a' }, undefined],
  [{ type: 'delete', path: 'hidden' }, undefined],
  [
    { type: 'rename', oldPath: 'hidden/a', newPath: 'b' },
    { type: 'change', path: 'b' },
  ],
  [
    { type: 'rename', oldPath: 'a', newPath: 'hidden/b' },
    { type: 'delete', path: 'a' },
  ],
  [{ type: 'rename', oldPath: 'hidden/a', newPath: 'hidden/b' }, undefined],
])('of %j a consumer hears %j', ([event, heard]) => {
  expect(visibleEvent(event, isHidden)).toEqual(heard);
});

test.for<WatchEvent>([
  { type: 'reset' },
  { type: 'change', path: 'a' },
  { type: 'rename', oldPath: 'a', newPath: 'b' },
])('passes %j as it is', (event) => {
  expect(visibleEvent(event, isHidden)).toBe(event);
});

test('keeps of a set what is visible', () => {
  const set = setOf([
    { op: 'moved', kind: 'file', oldPath: 'hidden/a', path: 'b', target: 't' },
    { op: 'moved', kind: 'dir', oldPath: 'c', path: 'hidden/d' },
    { op: 'changed', kind: 'file', path: 'e' },
    { op: 'changed', kind: 'file', path: 'hidden/f' },
  ]);
  // Of the four entries, the two moves become a creation and a deletion, and `hidden/f` goes. The
  // touched folder `hidden` goes too, and with its only segment hidden, the set is expected
  // without `segments`.
  expect(visibleSet(set, isHidden)).toEqual({
    generation: 7,
    origin: 'page',
    entries: [
      { op: 'created', kind: 'file', path: 'b', target: 't' },
      { op: 'deleted', kind: 'dir', path: 'c' },
      { op: 'changed', kind: 'file', path: 'e' },
    ],
    touchedDirectories: [''],
  });
});

test('drops a set of hidden changes, and passes one of visible changes as it is', () => {
  expect(visibleSet(setOf([changed('hidden/a')]), isHidden)).toBeUndefined();
  const set = setOf([changed('a'), changed('b')]);
  expect(visibleSet(set, isHidden)).toBe(set);
  expect(visibleSet(setOf([changed('a'), changed('hidden/b')]), isHidden)?.entries).toEqual([
    changed('a'),
  ]);
});

test('tells a reset of something hidden as one of the nearest visible folder', () => {
  // The prefix climbs from `src/hidden/a` over `src/hidden` to `src`, the first folder without a
  // hidden segment.
  expect(visibleSet(reset('src/hidden/a'), isHidden)).toEqual(reset('src'));
  expect(visibleSet(reset('hidden'), isHidden)).toEqual(reset(''));
  const visible = reset('src');
  expect(visibleSet(visible, isHidden)).toBe(visible);
});

function setOf(entries: WatchChangeEntry[]): WatchChangeSet {
  return {
    generation: 7,
    origin: 'page',
    entries,
    touchedDirectories: ['', 'hidden'],
    segments: [{ path: 'hidden/s' }],
  };
}

function changed(path: string): WatchChangeEntry {
  return { op: 'changed', kind: 'file', path };
}

function reset(prefix: string): WatchChangeSet {
  return { ...setOf([]), reset: { prefix } };
}
