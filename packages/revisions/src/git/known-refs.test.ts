/*
 * Compares the listing of refs with what for-each-ref prints after each kind of change. One
 * repository goes through all steps in order, so each step starts from the refs that the earlier
 * ones left. Both sides become sorted lines of id and name, so their order doesn't count.
 */
import { renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openProject, treeOf } from '../fixtures/revisions.ts';
import { gitCommandActivity } from './command.ts';

test('refs are known until somebody changes one, in whatever way', async () => {
  const { port, git, folder, save } = openProject();
  await port.initStore();
  const first = await save(treeOf({ a: 'first' }));
  const second = await save(treeOf({ a: 'second' }));
  // After pack-refs, packed-refs keeps side at the second id while the forced branch writes the
  // first into a file of its own, which has to win. The symbolic ref's file holds no id, so Git is
  // asked from there on.
  const changes = [
    ['branch', 'side', first],
    ['branch', '--force', 'side', second],
    ['branch', 'side\u2028by', first], // a line separator, but not for Git
    ['update-ref', 'refs/qiv/ops/a', first],
    ['pack-refs', '--all'],
    ['branch', '--force', 'side', first],
    ['tag', '--annotate', '--message=x', 'v1', second],
    ['branch', '--move', 'side', 'folder/side'],
    ['symbolic-ref', 'refs/remotes/origin/HEAD', 'refs/heads/folder/side'],
    ['update-ref', 'refs/heads/folder/side', second],
    ['update-ref', '-d', 'refs/qiv/ops/a'],
  ];
  const listed = async () =>
    (await port.listRefs('refs/')).map(({ name, head }) => `${head} ${name}`).toSorted();
  const expected = () =>
    git('for-each-ref', '--format=%(objectname) %(refname)').split('\n').toSorted();
  for (const change of changes) {
    git(...change);
    expect(await listed(), change.join(' ')).toEqual(expected());
  }

  const copy = join(folder, '.git/refs/heads/folder/side (copy)');
  writeFileSync(copy, `${first}\n`);
  expect(await listed()).toEqual(expected());
  rmSync(copy);
  // In Latin-1 the last letter is the lone byte E9, which isn't valid UTF-8. A string as the path
  // would be written as UTF-8.
  const oddName = Buffer.from(join(folder, '.git/refs/heads/caf\u00e9'), 'latin1');
  writeFileSync(oddName, `${first}\n`);
  expect(await listed()).toEqual(expected());
  rmSync(oddName);
  // Removing the file changed the state. Without this listing, the one counted below would have to
  // start Git.
  await listed();

  const commands = gitCommandActivity.open();
  await port.listRefs();
  expect(commands.close().count).toBe(0);

  const packed = join(folder, '.git/packed-refs');
  renameSync(packed, `${packed}-elsewhere`);
  symlinkSync(`${packed}-elsewhere`, packed);
  expect(await listed()).toEqual(expected());

  // Git follows links between its folders, and nothing tells of a change behind one.
  symlinkSync(join(folder, '.git/refs/heads/folder'), join(folder, '.git/refs/linked'));
  // Leaves an earlier answer that would be stale after the update.
  await listed();
  git('update-ref', 'refs/heads/folder/side', first);
  expect(await listed()).toEqual(expected());
});
