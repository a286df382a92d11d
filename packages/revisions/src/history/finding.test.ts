/*
 * Checks which revisions the history of one file lists when merges lie on the way. Real
 * repositories are built through the port, partly with Git itself, and the titles found are
 * compared in order, newest first. The cases cover merges that join, choose or refuse a side, a
 * conflict in between, and a clone that was cut short.
 */
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import type { RevisionRow } from '../contract/history.ts';
import { writeEndlessTree } from '../fixtures/endless-tree.ts';
import { gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openProject, revisionOf, treeOf } from '../fixtures/revisions.ts';
import { searchHistory } from './listings.ts';

// A merge is listed if its box differs from that of the next listed entry. Decided for one's own
// side, it has 28, 0.3 above theirs with 26, 0.35 and stays; taken over, both have 26, 0.35 and
// the merge drops out.
test.each([
  ['joined', '28, 0.35', ['slip', 'merge', 'ours', 'theirs', 'start']],
  ['decided for one’s own side', '28, 0.3', ['slip', 'merge', 'theirs', 'ours', 'start']],
  ['taken over from the other side', '26, 0.35', ['slip', 'theirs', 'ours', 'start']],
])('below a slip, the history of a file has it as it was %s', async (what, merged, expected) => {
  const { folder, git, port } = openProject();
  await port.initStore();
  const write = (box: string, pin: string, title: string, ...parents: string[]) =>
    port.writeRevision(revisionOf(treeOf({ box, pin }), parents, title));
  const first = await write('26, 0.3', '1', 'start');
  const ours = await write('28, 0.3', '2', 'ours', first.commitId);
  const theirs = await write('26, 0.35', '1', 'theirs', first.commitId);
  const conflict = await port.writeRevision({
    ...revisionOf(treeOf({ box: '26, 0.35', pin: '1' }), [theirs.commitId, ours.commitId]),
    conflict: {
      trees: [ours.treeId, first.treeId, theirs.treeId],
      labels: ['main', 'base', 'theirs'],
    },
  });
  // Unless the sides are simply joined, the merge has the conflict as its second parent. The
  // history passes through that one to both sides but doesn't list it.
  const other = what === 'joined' ? theirs : conflict;
  const { commitId: merge } = await write(merged, '2', 'merge', ours.commitId, other.commitId);
  const { commitId: head } = await write('slip', '2', 'slip', merge);
  await port.updateRef({ name: 'main', head });

  const historyOf = (path: string) => searchHistory(port, { path });
  const titlesOf = (listed: readonly RevisionRow[]) => listed.map(({ summary }) => summary);
  const rows = await historyOf('box');
  expect(titlesOf(rows)).toEqual(expected);
  expect(titlesOf(await historyOf('pin'))).toEqual(['ours', 'start']);
  const [, below] = rows;
  // Whoever takes back the slip picks the row below it, so that row must have the box of the merge
  // even where the merge itself isn't listed.
  expect(git('show', `${below!.revisionId}:box`)).toBe(git('show', `${merge}:box`));
  expect(below).toMatchObject({ path: 'box', changed: { names: ['box'] } });

  // The rest stays with whoever cloned only the latest revisions.
  const copy = temporaryFolder();
  // Git ignores a depth for plain local paths, hence the file URL. Two levels bring the slip and
  // the merge, but not the parents that the merge would be compared with.
  gitIn(copy)('clone', '--quiet', '--depth=2', `${pathToFileURL(folder)}`, '.');
  const { port: ofCopy } = openProject({ repositoryPath: copy });
  expect(titlesOf(await searchHistory(ofCopy, { path: 'box' }))).toEqual(['slip']);
});

test('the history of a file goes on where a merge has refused a billion files', async () => {
  const { git, port, save } = openProject();
  await port.initStore();
  const first = await save(treeOf({ box: '1' }), 'main', 'start');
  // This commit has the huge tree and the start as its parent. The merge keeps the box of its
  // first parent, so neither of the two may show up in the history.
  const endless = git('commit-tree', writeEndlessTree(git), '-p', first, '-m', 'endless');
  const merge = revisionOf(treeOf({ box: '1' }), [first, endless], 'refused');
  const { commitId } = await port.writeRevision(merge);
  await port.updateRef({ name: 'main', expectedHead: first, head: commitId });
  await save(treeOf({ box: '2', 1: 'a file where those had a folder' }), 'main', 'later');
  for (const [path, titles] of [
    ['box', ['later', 'start']],
    ['1', ['later']],
  ] as const) {
    const rows = await searchHistory(port, { path });
    expect(rows.map(({ summary }) => summary)).toEqual(titles);
  }
});
