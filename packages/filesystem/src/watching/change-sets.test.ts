/*
 * Checks which events one watch hears of a committed change set, through
 * `watchEventsOfChangeSetFor`. The cases cover the scope of paths and globs, the order of events,
 * and resets, whether they come with the set or stand in for a moved folder.
 */
import type { WatchChangeEntry, WatchChangeSet, WatchRequest } from '@zorlen/types';
import { expect, test } from 'vitest';
import { watchEventsOfChangeSetFor } from './change-sets.ts';

const src = { paths: ['src'] };
const srcTree = { paths: ['src'], recursive: true };

test.for<[what: string, request: WatchRequest, heard: string[]]>([
  ['a folder', src, ['src', 'src/a.kcl', 'src/x.tmp']],
  ['all below a folder', srcTree, ['src', 'src/a.kcl', 'src/b/c.step', 'src/x.tmp']],
  ['the children of the root', { paths: ['/'] }, ['src', 'srcx']],
  ['one file', { paths: ['src/b/c.step'] }, ['src/b/c.step']],
  ['all but some', { ...srcTree, excludes: ['**/*.tmp', 'src'] }, ['src/a.kcl', 'src/b/c.step']],
  ['only some', { ...srcTree, includes: ['**/*.kcl', '**/*.x'] }, ['src/a.kcl']],
])('a watch of %s', ([, request, heard]) => {
  // `srcx` begins with the letters of `src` without lying below it, so matching by text prefix
  // would fail these cases.
  const paths = ['src', 'srcx', 'src/a.kcl', 'src/b/c.step', 'srcx/a.kcl', 'src/x.tmp'];
  const events = watchEventsOfChangeSetFor(setOf(...paths.map((path) => changed(path))), request);
  expect(events).toEqual(heard.map((path) => ({ type: 'change', path })));
});

test('tells changes in the order they were committed', () => {
  const set = setOf(
    changed('src/a'),
    { op: 'moved', kind: 'file', oldPath: 'lib/b', path: 'src/b' },
    { op: 'moved', kind: 'file', oldPath: 'src/c', path: 'lib/c' },
    { op: 'deleted', kind: 'file', path: 'src/a' },
  );
  // The watch isn't recursive, yet both moves are heard, since one end of each is a child of
  // `src`.
  expect(watchEventsOfChangeSetFor(set, src)).toEqual([
    { type: 'change', path: 'src/a' },
    { type: 'rename', oldPath: 'lib/b', newPath: 'src/b' },
    { type: 'rename', oldPath: 'src/c', newPath: 'lib/c' },
    { type: 'delete', path: 'src/a' },
  ]);
});

test('a change of a folder above a watched path says only to read again', () => {
  const file = { paths: ['src/b/c.step'] };
  const moved = { op: 'moved', kind: 'dir', oldPath: 'src', path: 'old' } as const;
  const set = setOf(changed('src/b/c.step'), moved);
  // Moving `src` takes `src/b/c.step` along without an entry of its own, so the whole set, the
  // earlier change included, becomes one reset.
  expect(watchEventsOfChangeSetFor(set, file)).toEqual([{ type: 'reset' }]);
});

// A reset of `src/deep` concerns a plain watch of `src`, being its direct child, while
// `src/deep/er` lies two levels down and needs a recursive one.
test.for<[prefix: string, request: WatchRequest, reaches: boolean]>([
  ['', { paths: ['lib'] }, true],
  ['lib', src, false],
  ['src', { paths: ['src/b/c'] }, true],
  ['src/deep', src, true],
  ['src/deep/er', src, false],
  ['src/deep/er', srcTree, true],
])('a reset of "%s" and a watch of %o', ([prefix, request, reaches]) => {
  const set = { ...setOf(changed('src')), reset: { prefix } };
  expect(watchEventsOfChangeSetFor(set, request)).toEqual(reaches ? [{ type: 'reset' }] : []);
});

function changed(path: string): WatchChangeEntry {
  return { op: 'changed', kind: 'file', path };
}

function setOf(...entries: WatchChangeEntry[]): WatchChangeSet {
  return { generation: 1, entries, touchedDirectories: [] };
}
