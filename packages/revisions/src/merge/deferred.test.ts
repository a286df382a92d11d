/*
 * Merges revisions whose files together exceed what a tree may hold, and takes the tree that Git
 * itself writes for the same merge as the expected result. One base gets two children, which are
 * merged once without and once with a conflict.
 */
import { expect, test } from 'vitest';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { openProject, revisionOf, treeOf, type FixtureFiles } from '../fixtures/revisions.ts';
import { changesBetween } from './compare.ts';
import { maximumHeldBytes, readPartly } from './deferred.ts';
import { mergeRevisions } from './terms.ts';

/**
 * Each scan has an eleventh of the limit, so any eleven still fit, but twelve come to about 34.9
 * of the allowed 32 MiB.
 */
const names = Array.from({ length: 12 }, (_, index) => `scans/${index}`);
const scan = (letter: string) => Buffer.alloc(maximumHeldBytes / 11, letter); // too much together
const scansOf = (letter: string) => Object.fromEntries(names.map((name) => [name, scan(letter)]));

test('what is too much to be held is merged as Git does it, and only what both changed is read', async () => {
  const { port, save, git } = openProject();
  await port.initStore();
  const saveOver = async (parent: string, tree: ImmutableRevisionTree) =>
    (await port.writeRevision(revisionOf(tree, [parent]))).commitId;
  const old = { ...scansOf('a'), text: 'one\n\n\ntwo\n', link: { to: 'text' } };
  const base = await save(treeOf(old));
  // Ours moves a scan that theirs rewrites, so the merge has to follow the rename.
  const { 'scans/0': moved, ...rest }: FixtureFiles = old;
  const ours = await saveOver(base, treeOf({ ...rest, moved: moved!, text: 'ours\n\n\ntwo\n' }));
  const fresh = treeOf({ ...old, ...scansOf('b'), text: 'one\n\n\ntheirs\n' });
  const tool = { content: scan('c'), mode: '100755' } as const;
  const theirs = await saveOver(base, fresh.with(new Map([['scans/1', tool]])));

  const { result, recorded } = await mergeRevisions(port, { base, ours, theirs });
  if (result.status !== 'merged') throw new Error('It conflicts.');
  // No bytes here means that a file only theirs changed was never read.
  expect(recorded.theirs.file('scans/2')).toMatchObject({ content: { length: 0 } });
  const whole = await readPartly(port, ours);
  // The result is applied to our tree as changes, so only what differs from ours is replaced.
  const merged = whole!.with(changesBetween(recorded.ours, result.tree));
  const { treeId } = await port.writeRevision(revisionOf(merged, [ours, theirs]));
  expect(treeId).toBe(git('merge-tree', '--write-tree', ours, theirs));

  const mine = await saveOver(base, treeOf({ ...old, 'scans/3': scan('m') }));
  const { result: conflicted } = await mergeRevisions(port, { base, ours: mine, theirs });
  if (conflicted.status !== 'conflicted') throw new Error('It merges.');
  expect(conflicted.conflicts.map(({ path }) => path)).toEqual(['scans/3']);
  const sides = conflicted.conflicts[0] as { readonly ours: string; readonly theirs: string };
  // Comparing to booleans keeps millions of letters out of a failure message.
  expect([sides.ours === `${scan('m')}`, sides.theirs === `${scan('b')}`]).toEqual([true, true]);
});
