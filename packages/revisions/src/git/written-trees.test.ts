/*
 * Compares what the port writes and reports with what Git itself finds in the same repository. One
 * test goes through a chain of revisions and checks the index, the reported changes and the diff
 * on the way; the other saves files whose objects have just been pruned.
 */
import { expect, test } from 'vitest';
import type { RevisionChange } from '../contract/port.ts';
import { openProject, revisionOf, treeOf, type FixtureFiles } from '../fixtures/revisions.ts';

test('what a save has changed is told as Git tells it, and the index follows', async () => {
  const { port, git } = openProject();
  await port.initStore({ createSetupFiles: false });
  // The names tell Git's byte order from others: `b-` and `b.x` come before `b/c`, and U+FFEE
  // before U+1F600, which UTF-16 order would reverse. Later `a` turns from a file into a folder
  // and `b` the other way, and the last step changes nothing.
  const revisions: FixtureFiles[] = [
    { a: '1', 'b/c': '1', 'b/d/e': '1', 'b-': '1', 'b.x': '1', Ä: '1' },
    {
      a: '2',
      'b/c': '1',
      'b/d/e': '2',
      'b-': '2',
      'b.x': '2',
      Ä: '2',
      '\u{1f600}': '1',
      '\uffee': '1',
    },
    { 'a/now/a/folder': '2', b: 'a file now', Ä: '2', link: { to: 'b' } },
    { a: '1', 'b/c': '1', link: 'a file now' },
    { a: '1', 'b/c': '1', link: 'a file now' },
  ];
  let head: string | undefined;
  for (const files of revisions) {
    let told: readonly RevisionChange[] = [];
    const { commitId } = await port.writeRevision({
      ...revisionOf(treeOf(files), head === undefined ? [] : [head]),
      summary(changes) {
        told = changes;
        return { generated: 'Saved' };
      },
    });
    await port.updateRef({ name: 'main', expectedHead: head, head: commitId });
    expect(git('diff-index', '--cached', 'HEAD')).toBe('');
    if (head !== undefined) {
      const command = ['diff-tree', '-r', '-z', '--no-renames', '--name-only', head, commitId];
      // Order counts here, as the paths are joined just as they were told; -z keeps Git from
      // quoting names such as Ä.
      expect(told.map(({ path }) => `${path}\0`).join('')).toBe(git(...command));
      const inOrderOfPaths = told.toSorted((one, other) => one.path.localeCompare(other.path));
      expect(inOrderOfPaths).toEqual(await port.diff({ from: head, to: commitId }));
    }
    head = commitId;
  }
});

test('a revision is whole also where another program has just removed what no branch had', async () => {
  const { port, git, save } = openProject();
  await port.initStore();
  const head = await save(treeOf({ a: '1' }));
  await port.updateRef({ name: 'side', expectedHead: undefined, head });
  const files = { 'd/x': 'x', 'd/e/y': 'y' };
  const expectedHead = await save(treeOf({ a: '1', ...files }), 'side');
  await port.updateRef({ name: 'side', expectedHead, head: undefined });
  // No ref leads to `d` any more, so its objects are pruned, and the next save has to write them
  // anew.
  git('gc', '--quiet', '--prune=now');
  await save(treeOf({ a: '2', ...files }));
  expect(git('fsck', '--no-dangling')).toBe('');
  expect(git('show', 'HEAD:d/e/y')).toBe('y');
});
