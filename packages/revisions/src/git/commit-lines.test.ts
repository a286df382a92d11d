/*
 * Holds the port's merge base and log against Git's own answers for pairs of commits from a
 * generated history. A second test asks for one merge base in a whole repository and again in a
 * shallow clone of it.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openProject, treeOf } from '../fixtures/revisions.ts';

test('in any history, revisions have the merge base and the log that Git finds', async () => {
  const { port, folder, git } = openProject();
  await port.initStore();
  // The fixed seed gives the same history and pairs on each run. The first pick(3) makes 3 into
  // 144813, which leaves 0, so it returns 1.
  let last = 3;
  const pick = (below: number) => {
    last = (last * 48_271) % 2_147_483_647;
    return (last % below) + 1;
  };
  // Mostly lines that go on, some that begin or join.
  const commits = Array.from({ length: 60 }, (_, index) => {
    // Marks begin at 1, so the commit at index 5 has mark 6, and "from :5" names the one just
    // before it. 0 stands for no parent.
    const from = index % 20 === 0 ? 0 : pick(3) > 1 ? index : pick(index);
    const joined = pick(8) === 1 && index > 1 ? pick(index) : from;
    const parents = [from && `from :${from}\n`, joined !== from && `merge :${joined}\n`];
    const time = `${1000 + index} +0000`;
    return `commit refs/kept/${index}\nmark :${index + 1}\ncommitter a <a@b.c> ${time}\ndata 1\nx\n${parents.filter(Boolean).join('')}\n`;
  });
  execFileSync('git', ['fast-import', '--quiet'], { cwd: folder, input: commits.join('') });
  const ids = git('for-each-ref', '--format=%(objectname)', 'refs/kept').split('\n');
  const linesOf = (...args: readonly string[]) => {
    const { stdout } = spawnSync('git', args, { cwd: folder, encoding: 'utf8' });
    return stdout.split('\n').filter(Boolean).toSorted();
  };
  let found = 0;
  for (let tries = 0; tries < 30; tries += 1) {
    const [one, other] = [ids[pick(60) - 1]!, ids[pick(60) - 1]!];
    const bases = linesOf('merge-base', '--all', one, other);
    // Of several bases, the port has to name the one whose id sorts first; without any, both sides
    // are undefined.
    expect(await port.mergeBase(one, other)).toBe(bases[0]);
    if (bases.length === 0) continue;
    found += 1;
    const log = await port.log({ heads: [one], without: [bases[0]!] });
    expect(log.map(({ id }) => id).toSorted()).toEqual(linesOf('rev-list', one, `^${bases[0]}`));
  }
  // Pairs without a base skip the log, so too few others would prove little.
  expect(found).toBeGreaterThan(5);
});

test('a copy that lacks the revision where two branches began has no merge base for them', async () => {
  const { port, folder, save } = openProject();
  await port.initStore();
  const head = await save(treeOf({ a: '1' }));
  await port.updateRef({ name: 'side', expectedHead: undefined, head });
  const heads = [await save(treeOf({ a: '2' })), await save(treeOf({ a: '3' }), 'side')] as const;
  expect(await port.mergeBase(...heads)).toBe(head);
  const copy = temporaryFolder();
  // Git ignores the depth when it clones from a plain path, hence the file URL. Both tips arrive,
  // but not their parent, though they still name it.
  gitIn(copy)('clone', '--quiet', '--depth=1', '--no-single-branch', `file://${folder}`, '.');
  expect(await openProject({ repositoryPath: copy }).port.mergeBase(...heads)).toBeUndefined();
});
