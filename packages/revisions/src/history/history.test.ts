/*
 * Checks how listings describe a history: numbers, titles, people and versions on a real
 * repository, and the lines of the graph on a log made up by hand. The first test mixes revisions
 * from the port with a plain Git commit, so that recorded and unrecorded authors stand side by
 * side. The second needs no repository, since the graph reads just a few methods of the port.
 */
import { expect, test } from 'vitest';
import type { RevisionEntry } from '../contract/port.ts';
import { ada, openProject, revisionOf, treeOf } from '../fixtures/revisions.ts';
import { readHistory, readRevisionGraph } from './listings.ts';
import { readRevisionPlace } from './place.ts';

test('a project’s history with numbers, versions and who made what', async () => {
  const { port, git, save } = openProject();
  await port.initStore();
  expect(await readRevisionPlace(port)).toEqual({
    branch: 'main',
    branches: [],
    line: 'No history yet',
  });
  expect(await readHistory(port)).toEqual([]);

  const first = await save(treeOf({ a: '1' }), 'main', 'Start');
  // A commit made without the port has no record of who made it, so its row falls back on the Git
  // author and counts as an import.
  git('commit', '--quiet', '--allow-empty', '--message=By hand');
  const byHand = git('rev-parse', 'HEAD');
  // Only .gitignore is added to what was there, and the row is expected to be marked as setup.
  const setup = await port.writeRevision({
    ...revisionOf(treeOf({ a: '1', '.gitignore': '' }), [byHand]),
    provenance: { source: 'user', actor: ada, capture: 'idle', via: 'test', createdAt: 1 },
  });
  await port.updateRef({ name: 'main', expectedHead: byHand, head: setup.commitId });
  await port.tag({ revisionId: first, name: 'Printed', actor: ada });

  const rows = await readHistory(port, { limit: 3 });
  expect(rows.map(({ revisionNumber, summary }) => [revisionNumber, summary])).toEqual([
    [3, 'Saved'],
    [2, 'By hand'],
    [1, 'Start'],
  ]);
  expect(rows[0]).toMatchObject({
    isSetup: true,
    who: { kind: 'recorded', identity: ada },
    trailer: expect.stringContaining('Qiv-Trigger: idle'),
  });
  expect(rows[1]).toMatchObject({
    who: { kind: 'unrecorded', authorName: 'Grace' },
    source: 'import',
  });
  expect(rows[2]).toMatchObject({ start: true, versions: [{ name: 'Printed', number: 2 }] });
  // Starting further down must not change the row: it keeps number 2, as numbers count from the
  // beginning of the history and not within the page.
  expect(await readHistory(port, { from: byHand, limit: 1 })).toEqual([rows[1]]);
  expect(await readRevisionPlace(port)).toMatchObject({ line: 'main', revisionNumber: 3 });
});

test('draws each revision on the line of its branch', async () => {
  const entry = (id: string, ...parents: string[]): RevisionEntry => ({
    id,
    parents,
    changeId: '',
    treeId: '',
    summary: { generated: id },
    provenance: { source: 'import', createdAt: 0 },
    conflicted: false,
  });
  // "side" was merged and deleted; "work" began on main.
  const log = [
    entry('m', 'b', 's2'),
    entry('w', 'b'),
    entry('b', 'a'),
    entry('s2', 's1'),
    entry('s1', 'a'),
    entry('a'),
  ];
  // The reserved conflict branch is left out of the branches, and its head isn't in the log
  // either.
  const heads = { main: 'm', work: 'w', 'conflicts/x': 'c' };
  const port = {
    listRefs: async () => Object.entries(heads).map(([name, head]) => ({ name, head })),
    log: async () => log,
    listTags: async () => [],
    firstParentChanges: async () => new Map(),
  };
  const { branches, rows } = await readRevisionGraph(port);
  expect(branches.map(({ name }) => name)).toEqual(['main', 'work']);
  // Main follows first parents from m over b to a, so work has only w before it meets b. The
  // merged s2 and s1 belong to no remaining branch, and their line is called after the newer one,
  // s2.
  expect(rows.map(({ revisionId, line, branch }) => [revisionId, line, branch])).toEqual([
    ['m', 'main', 'main'],
    ['w', 'work', 'work'],
    ['b', 'main', 'main'],
    ['s2', 's2', undefined],
    ['s1', 's2', undefined],
    ['a', 'main', 'main'],
  ]);
  expect((await readRevisionGraph(port, { limit: 0 })).rows).toEqual([]);
});
