/*
 * Compares the port's answers about trees with those of Git itself, on histories that `git
 * fast-import` writes without a working folder. importCommits makes a repeatable series in which
 * paths change their kind, and the first test checks diffs, listings and reads against it. The
 * other tests build small inputs by hand, for names that are not UTF-8 and for equal folders that
 * occur at several paths.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { openProject } from '../fixtures/revisions.ts';

/** Commits in which files, links, submodules and folders take each other's places, as a fixed series of numbers has it. */
function importCommits(folder: string, count: number): string[] {
  let last = 7;
  const pick = <Item>(items: readonly Item[]): Item => {
    // The products stay below 2^53, so the numbers are exact and each run makes the same commits.
    // From 7 the first step gives 337,897, and 337,897 % 5 = 2 picks '120000'.
    last = (last * 48_271) % 2_147_483_647;
    return items[last % items.length]!;
  };
  // Many of these names lie on the way to others: writing `a/b/c` turns a file `a/b` into a
  // folder, and writing `a` puts a file in place of everything below it.
  const names = ['a', 'b', 'a/b', 'a/b/c', 'a/b.txt', 'a.txt', 'ä/ö', 'd/e/f/g', 'd/e', 'h'];
  const change = () => {
    const mode = pick(['100644', '100755', '120000', '160000', '']);
    if (mode === '') return `D ${pick(names)}\n`;
    if (mode === '160000') return `M ${mode} ${pick(['1', '2']).repeat(40)} ${pick(names)}\n`;
    return `M ${mode} inline ${pick(names)}\ndata 1\n${pick(['x', 'y'])}\n`;
  };
  const commits = Array.from({ length: count }, (_, index) => {
    const changes = Array.from({ length: 3 }, change).join('');
    return `commit refs/heads/main\nmark :${index + 1}\ncommitter a <a@b.c> 1 +0000\ndata 1\nx\n${changes}\n`;
  });
  execFileSync('git', ['fast-import', '--quiet', '--force'], {
    cwd: folder,
    input: commits.join(''),
  });
  const listed = execFileSync('git', ['rev-list', 'main'], { cwd: folder, encoding: 'utf8' });
  // Newest first, so a higher index is an older commit.
  return listed.trim().split('\n');
}

const byPath = <Item extends { readonly path: string }>(items: readonly Item[]) =>
  items.toSorted((one, other) => one.path.localeCompare(other.path));

test('what differs, and what lies at some paths, is what Git itself lists', async () => {
  const { port, folder, git } = openProject();
  await port.initStore();
  const commits = importCommits(folder, 25);
  // Git's T is a change of type, such as a file that became a link. The port calls that modified
  // too.
  const kinds = { A: 'added', M: 'modified', T: 'modified', D: 'deleted' } as const;
  const wanted = ['a', 'a/b', 'ä/ö', 'd/e/f/g', 'none/b'];
  for (const [index, to] of commits.slice(0, -3).entries()) {
    // Steps back 1, 2 or 3 commits in turn: index 0 compares with 1, 1 with 3, 2 with 5. The last
    // three commits are left out above so that this index stays inside the list.
    const from = commits[index + (index % 3) + 1]!;
    const changes = git('diff-tree', '-r', '-z', '--no-renames', '--name-status', from, to);
    const expected = Array.from(changes.matchAll(/([AMTD])\0([^\0]+)\0/g), ([, kind, path]) => ({
      path,
      kind: kinds[kind as keyof typeof kinds],
    }));
    const sorted = expected.toSorted((one, other) => one.path!.localeCompare(other.path!));
    expect(await port.diff({ from, to })).toEqual(sorted);

    const all = await port.listTree(to);
    // `a` may be a folder in some revisions. It is then missing from the full listing, and has to
    // be missing from the listing by paths as well.
    const some = byPath(all.filter(({ path }) => wanted.includes(path)));
    expect(byPath(await port.listTree(to, { paths: wanted }))).toEqual(some);
    const read = byPath([...(await port.readTree(to, { paths: wanted }))!.entries()]);
    expect(read.map(({ path }) => path)).toEqual(some.map(({ path }) => path));
  }
});

test('a file whose name is in another encoding stays in each revision', async () => {
  const { port, folder, git, save } = openProject();
  await port.initStore();
  // Written as latin1, each escape becomes one byte. The lone 0xE9 makes the name invalid as
  // UTF-8, while the two bytes after it are valid.
  const input = Buffer.from(
    'commit refs/heads/main\ncommitter a <a@b.c> 1 +0000\ndata 1\nx\nM 644 inline a/\xe9\xc3\xa9\ndata 1\nx\n',
    'latin1',
  );
  execFileSync('git', ['fast-import', '--quiet'], { cwd: folder, input });
  const head = git('rev-parse', 'main');
  const tree = (await port.readTree(head))!;
  const saved = await save(tree.with(new Map([['a/b', { content: Buffer.from('new') }]])));
  // Git quotes the unchanged bytes in octal: 0xE9 is 351, 0xC3 is 303 and 0xA9 is 251.
  expect(git('ls-tree', '-r', '--name-only', saved)).toBe('a/b\n"a/\\351\\303\\251"');
  expect(await port.diff({ from: head, to: saved })).toEqual([{ path: 'a/b', kind: 'added' }]);
});

test('links and submodules are found wherever they are, and however often trees come again', async () => {
  const { port, folder, git } = openProject();
  await port.initStore();
  // In the first tree `a` and `d` have equal contents and so the same id, yet links have to be
  // told by path. In the third, the backslash belongs to a single name, `d\e`.
  const trees = [
    { 'a/b/c': 'file', 'd/b/c': 'file' },
    { 'a/b/c': 'file', 'd/b/c': 'link' },
    { 'a/b/c': 'file', 'd\\e/b/c': 'file', f: 'kept' },
    { 'a/b/c': 'kept', 'd/a/b/c': 'link', 'd/f': 'file' },
  ];
  const modes = { file: '644 inline', link: '120000 inline', kept: `160000 ${'1'.repeat(40)}` };
  const commits = trees.map((tree) => {
    const entries = Object.entries(tree).map(([path, kind]) => {
      const data = kind === 'kept' ? '' : 'data 1\nx\n';
      return `M ${modes[kind as keyof typeof modes]} ${JSON.stringify(path)}\n${data}`;
    });
    // `deleteall` empties the tree first, so a commit has just the entries listed for it and
    // nothing of its parent.
    return `commit refs/heads/main\ncommitter a <a@b.c> 1 +0000\ndata 1\nx\ndeleteall\n${entries.join('')}\n`;
  });
  execFileSync('git', ['fast-import', '--quiet'], { cwd: folder, input: commits.join('') });
  const ids = git('rev-list', '--reverse', 'main').split('\n');
  // Goes back to earlier trees in another order, so an answer must not depend on which trees were
  // read before.
  for (const index of [0, 1, 2, 3, 0, 2, 1, 3]) {
    const others = new Map((await port.readTree(ids[index]!, { files: false }))!.others());
    const expected = Object.entries(trees[index]!).filter(
      ([path, kind]) => kind !== 'file' || path.includes('\\'),
    );
    expect([...others.keys()].toSorted()).toEqual(expected.map(([path]) => path).toSorted());
  }
});
