/*
 * Runs saves, branch switches and hand-typed Git commands against real repositories, and compares
 * what Git then reports. Every test starts from a project whose three files are saved, so that
 * folder, index and HEAD agree. Tests write into the folder themselves what they save, since the
 * status looks there too. In its two letters, the first compares the index with HEAD and the
 * second the folder with the index. Where the index can only follow later, the tests poll.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { openProject, revisionOf, treeOf } from '../fixtures/revisions.ts';
import { gitCommandActivity } from './command.ts';

const files = { 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' };

/** A project whose files are saved, with a person at work in its terminal. */
async function openSavedProject(options?: Parameters<typeof openProject>[0]) {
  const project = openProject(options);
  const { port, folder, git, save } = project;
  await port.initStore({ createSetupFiles: false });
  const write = (changes: Readonly<Record<string, string>>) => {
    for (const [path, text] of Object.entries(changes)) writeFileSync(join(folder, path), text);
  };
  // The files have to lie in the folder as well as in the revision, or the status would show them
  // as deleted.
  write(files);
  const first = await save(treeOf(files));
  return { ...project, write, first, status: () => git('status', '--porcelain') };
}

test('what is saved counts as saved, and what is staged stays staged', async () => {
  const { write, git, save, status, folder } = await openSavedProject();
  expect(status()).toBe('');
  write({ 'a.txt': 'staged', 'new.txt': 'staged' });
  git('add', '.');
  git('rm', '--quiet', '--cached', 'c.txt');
  write({ 'b.txt': 'saved' });
  await save(treeOf({ ...files, 'b.txt': 'saved' }));
  // b.txt is missing here because HEAD, index and folder all have "saved". c.txt comes twice: its
  // removal is staged, and the file that still lies in the folder is untracked.
  expect(status()).toBe('M  a.txt\nD  c.txt\nA  new.txt\n?? c.txt');

  // What the person committed of their own is no longer staged.
  git('commit', '--quiet', '--message=By hand');
  await save(treeOf({ 'a.txt': 'staged', 'b.txt': 'saved', 'new.txt': 'staged' }));
  expect(status()).toBe('?? c.txt');
  // Drafts of an index and the note of its bases have "qiv" in their names. Neither may stay once
  // the index has caught up.
  expect(readdirSync(join(folder, '.git')).filter((name) => name.includes('qiv'))).toEqual([]);
});

test('a save that has more staged files than others leaves none of the others behind', async () => {
  const { write, git, save, status } = await openSavedProject();
  const staged = { 'a.txt': 'staged', 'b.txt': 'staged' };
  write({ ...staged, 'c.txt': 'saved' });
  git('add', 'a.txt', 'b.txt');
  // The old index differs from the first revision in two files, but from the new one only in
  // c.txt. As the base with the fewest differences wins, the new revision must not be among the
  // candidates, or the old c.txt would count as staged.
  await save(treeOf({ ...staged, 'c.txt': 'saved' }));
  expect(status()).toBe('');
});

test('an edit is seen that came in the same moment as the index before a save', async () => {
  const { write, git, save, folder, status } = await openSavedProject();
  // With these settings Git goes by little more than size and whole seconds, so it can't tell the
  // edit by a finer time or a change time.
  for (const setting of ['core.trustctime=false', 'core.checkStat=minimal']) {
    git('config', ...setting.split('='));
  }
  const moment = new Date(Math.floor(Date.now() / 1000) * 1000 - 60_000);
  const isOfThen = (path: string) => utimesSync(join(folder, path), moment, moment);
  isOfThen('b.txt');
  git('add', 'b.txt');
  // "B" is as long as "b" and gets the same time, so only reading the file shows the edit.
  write({ 'b.txt': 'B' });
  isOfThen('b.txt');
  // Git distrusts an entry that is no older than the index. The save has to carry this time over
  // to the new index: with a later one, b.txt would pass for unchanged.
  isOfThen('.git/index');
  await save(treeOf({ ...files, 'a.txt': 'other' }));
  write({ 'a.txt': 'other' });
  expect(status()).toBe(' M b.txt');
});

test('what was staged of a file takes back no later save of it', async () => {
  const { write, git, save, status, port } = await openSavedProject();
  write({ 'a.txt': 'staged', 'b.txt': 'staged' });
  git('add', 'a.txt', 'b.txt');
  write({ 'a.txt': 'later' });
  await save(treeOf({ ...files, 'a.txt': 'later' }));
  // The save went past the staged a.txt, so its entry gives way to "later", while b.txt stays
  // staged.
  expect(status()).toBe('M  b.txt');
  git('commit', '--quiet', '--message=By hand');
  expect(git('show', 'HEAD:a.txt')).toBe('later');

  // So it is where the index comes along later, as after a restart.
  write({ 'a.txt': 'staged' });
  git('add', 'a.txt');
  const head = (await port.readRef('main'))!;
  const { commitId } = await port.writeRevision(revisionOf(treeOf({ 'a.txt': 'last' }), [head]));
  // Plain Git moves the branch below, which brings no index along. This note says where the index
  // stands, and that it is behind.
  writeFileSync(join(git('rev-parse', '--absolute-git-dir'), 'qiv-index-base'), `${head}\n`);
  git('update-ref', 'refs/heads/main', commitId);
  write({ 'a.txt': 'last' });
  await port.initStore();
  // The staged a.txt must have given way to "last", and the files that the revision lacks must be
  // gone from the index.
  expect(git('diff', '--cached', '--name-only')).toBe('');
});

test('files that didn’t change needn’t be read again', async () => {
  const { git, save, folder, status } = await openSavedProject();
  const past = new Date(Date.now() - 60_000);
  utimesSync(join(folder, 'b.txt'), past, past);
  status(); // notes the time in the index
  await save(treeOf({ ...files, 'a.txt': 'other' }));
  const timeOf = (path: string) => /mtime: (\d+)/.exec(git('ls-files', '--debug', '--', path))?.[1];
  // The entry of b.txt keeps its time, so Git needn't read the file. That of a.txt was put in by
  // its object id alone, which leaves the time at 0.
  expect(timeOf('b.txt')).toBe(String(Math.floor(past.getTime() / 1000)));
  expect(timeOf('a.txt')).toBe('0');
});

test('an index that was held catches up, and never takes a save back', async () => {
  const { port, folder, write, git, save, status, first } = await openSavedProject();
  const lock = join(folder, '.git/index.lock');
  // The flag "wx" fails while a lock is there, so this can't overwrite the lock of a refresh that
  // is still writing.
  const holdIndex = () => eventually(() => writeFileSync(lock, '', { flag: 'wx' }));
  write({ 'b.txt': 'staged' });
  git('add', 'b.txt');
  await holdIndex(); // as another program does
  // The lock is empty, so it doesn't have the form of our own and counts as that of another
  // program.
  expect(await port.gitOperation()).toEqual({ kind: 'locked', since: expect.any(Number) });
  write({ 'a.txt': '2' });
  const second = await save(treeOf({ ...files, 'a.txt': '2' }));
  rmSync(lock);
  // The save has ended without the index. A retry follows after half a second at first, hence the
  // polling.
  await expect.poll(status).toBe('M  b.txt');

  // The same, but the next start finds the index behind.
  await holdIndex();
  const other = openProject({ repositoryPath: folder });
  write({ 'a.txt': '3' });
  await other.save(treeOf({ ...files, 'a.txt': '3' }));
  rmSync(lock);
  await openProject({ repositoryPath: folder }).port.initStore();
  await expect.poll(status).toBe('M  b.txt');
  // The newest commit is cut off, as its id wasn't kept. The two before it show that no save was
  // lost.
  expect(git('rev-list', 'HEAD').split('\n').slice(1)).toEqual([second, first]);
});

test('an index that couldn’t be written catches up as soon as it can', async () => {
  const gitExecutable = join(temporaryFolder(), 'git');
  const full = join(temporaryFolder(), 'full');
  // Fails just the commands that write an index, and only while the file "full" exists. All others
  // reach the real Git, so the branch still moves.
  const script = `case "$*" in *update-index*|*read-tree*) [ -e ${full} ] && exit 128 ;; esac; exec git "$@"`;
  writeFileSync(gitExecutable, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const { write, save, status } = await openSavedProject({ gitExecutable });
  writeFileSync(full, '');
  write({ 'a.txt': '2' });
  await save(treeOf({ ...files, 'a.txt': '2' }));
  // HEAD and the folder have "2" while the index still has "a", so both letters show a change.
  expect(status()).toBe('MM a.txt');
  rmSync(full);
  await expect.poll(status).toBe('');
});

test('the person’s own Git can write the index while a save works out the next one', async () => {
  const gitExecutable = join(temporaryFolder(), 'git');
  const seen = join(temporaryFolder(), 'seen');
  // The name of the lock gets into "seen" only if the lock exists when Git works on an index. The
  // complaint of "ls" goes elsewhere, as stderr is redirected before stdout.
  const look = `case "$*" in *update-index*|*read-tree*) ls .git/index.lock 2>&1 >> ${seen} ;; esac`;
  writeFileSync(gitExecutable, `#!/bin/sh\n${look}; exec git "$@"\n`, { mode: 0o755 });
  const { write, save, status } = await openSavedProject({ gitExecutable });
  write({ 'a.txt': '2' });
  await save(treeOf({ ...files, 'a.txt': '2' }));
  expect(status()).toBe('');
  // Reading also proves that the script came by: without it there would be no file.
  expect(readFileSync(seen, 'utf8')).toBe('');
});

test('a lock of ours goes with its process, but not that of another computer', async () => {
  const { port, folder, save, write, status } = await openSavedProject();
  const { pid } = spawnSync('true');
  const lock = join(folder, '.git/index.lock');
  writeFileSync(lock, `qiv ${pid} ${hostname()}\n`);
  // A lock in our own form isn't reported as another program's work, even if its process has
  // ended.
  expect(await port.gitOperation()).toBeUndefined();
  write({ 'a.txt': '2' });
  await save(treeOf({ ...files, 'a.txt': '2' }));
  expect(status()).toBe('');
  expect(existsSync(lock)).toBe(false);
  // The number of a process says nothing about another computer, so only age could free this lock,
  // after ten minutes. It is new, so it has to stay.
  writeFileSync(lock, `qiv ${pid} workshop\n`);
  expect(await port.gitOperation()).toBeUndefined();
  write({ 'a.txt': '3' });
  await save(treeOf({ ...files, 'a.txt': '3' }));
  expect(existsSync(lock)).toBe(true);
  rmSync(lock);
  await expect.poll(status).toBe('');
});

test('leaves the index alone while the person merges', async () => {
  const { port, git, save, write, status, first } = await openSavedProject();
  write({ 'a.txt': 'theirs' });
  await save(treeOf({ ...files, 'a.txt': 'theirs' }));
  git('checkout', '--quiet', '-b', 'side', first);
  write({ 'a.txt': 'ours' });
  git('commit', '--quiet', '--all', '--message=x');
  // Both branches changed a.txt from "a" to something else, so Git stops with a conflict and
  // leaves unmerged entries.
  expect(() => git('merge', 'main')).toThrow();
  expect(await port.gitOperation()).toEqual({ kind: 'merge' });
  await save(treeOf({ ...files, 'b.txt': 'x' }), 'side');
  // Replacing the index would lose the conflict, so the save moves the branch and leaves the index
  // as it is.
  expect(status()).toContain('UU a.txt');
});

test('going to another branch brings the index along, also in its other folders', async () => {
  const { port, git, save, status, first } = await openSavedProject();
  await port.updateRef({ name: 'side', head: first });
  await port.setHead('side');
  expect(git('branch', '--show-current')).toBe('side');
  expect(status()).toBe('');

  const linked = join(temporaryFolder(), 'linked');
  // Git refuses a branch that is checked out in another folder. The project has gone to "side", so
  // main is free.
  git('worktree', 'add', '--quiet', linked, 'main');
  const inLinked = openProject({ repositoryPath: linked }).git;
  writeFileSync(join(linked, 'a.txt'), 'linked');
  await save(treeOf({ ...files, 'a.txt': 'linked' }), 'main');
  expect(inLinked('status', '--porcelain')).toBe('');
  // The project folder is on "side", so a save to main mustn't touch its index.
  expect(status()).toBe('');
});

test('the index follows also where files and folders take each other’s places', async () => {
  const { port, git, write, save, status, first } = await openSavedProject();
  const staged = () => git('diff', '--cached', '--name-status');
  // Between the first two trees, a.txt turns from a folder into a file and b.txt from a file into
  // a folder. An index can't hold both "a.txt" and "a.txt/b/c", so old entries have to go.
  const trees = [
    { 'a.txt/b/c': '1', 'b.txt': 'b', d: { to: 'b.txt' } },
    { 'a.txt': 'a', 'b.txt/c': '1', d: 'd' },
    { ...files, é: 'é' },
  ];
  for (const [index, tree] of trees.entries()) {
    const branch = `branch-${index}`;
    await port.updateRef({ name: branch, head: first });
    await save(treeOf(tree), branch);
  }
  const commands = gitCommandActivity.open();
  // The order takes both neighbouring pairs in both directions, and at last jumps from the first
  // tree to the third.
  for (const index of [0, 1, 2, 1, 0, 2]) {
    await port.setHead(`branch-${index}`);
    expect(staged()).toBe('');
  }
  // Each time, HEAD moves and the index follows. Only the first time, somebody has to look what is staged.
  expect(commands.close().count).toBeLessThan(6 * 3);

  await port.setHead('branch-2');
  write({ 'a.txt': 'staged' });
  git('add', 'a.txt');
  await save(treeOf({ ...files, é: 'é', 'b.txt': 'saved' }), 'branch-2');
  // The status looks at the folder too, so é and the saved b.txt have to lie there, or they would
  // show up beside the staged a.txt.
  write({ é: 'é', 'b.txt': 'saved' });
  expect(status()).toBe('M  a.txt');
});

test('tells what the person has under way', async () => {
  const { port, git, write, first } = await openSavedProject();
  expect(await port.gitOperation()).toBeUndefined();
  git('checkout', '--quiet', '--detach');
  expect(await port.gitOperation()).toEqual({ kind: 'detached', branch: 'main' });
  expect(await port.readHead()).toBeUndefined();
  git('checkout', '--quiet', 'main');
  write({ 'a.txt': '2' });
  git('commit', '--quiet', '--all', '--message=x');
  // The command "false" fails after the replayed commit, which stops the rebase halfway and leaves
  // it under way.
  expect(() => git('rebase', '--exec', 'false', first)).toThrow();
  expect(await port.gitOperation()).toMatchObject({ kind: 'rebase' });
});
