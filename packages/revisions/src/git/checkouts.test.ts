/*
 * Runs a real Git on temporary repositories and holds what the port reports against Git's own
 * answers and against the files on the disk. Each test makes its own repository, so none needs
 * another to run first. The port finds or makes the folder of a branch with `addCheckout`, and
 * `listWorktrees` tells the project's own folder before those. Where folders could be mixed up, a
 * file `unsaved` is written into one: its text shows later whose folder it is and that its content
 * outlived moves, copies and removals.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openProject, treeOf } from '../fixtures/revisions.ts';
import { checkoutIdOfBranch } from './checkouts.ts';
import { createNativeGitRevisionPort } from './port.ts';

test('a branch whose folder was half written when the program was killed gets a new one', async () => {
  const { folder, git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=By hand');
  git('branch', 'other');
  // The port gets the directory through a link, so its paths differ as text from those that Git
  // lists for the same folders.
  const directory = join(temporaryFolder(), 'linked'); // Git tells real paths
  symlinkSync(temporaryFolder(), directory);
  const port = createNativeGitRevisionPort({
    repositoryPath: folder,
    checkouts: { projectId: 'project', directory },
  });
  // The id follows from the branch, so the test can know the folder's name before the port makes
  // it.
  const id = checkoutIdOfBranch('sha1', 'other');
  // This leaves what a killed program would: Git has `other` down as checked out below `.new`,
  // without files. By itself Git refuses a second worktree for a branch that is checked out.
  git('worktree', 'add', '--quiet', '--no-checkout', join(directory, '.new', id), 'other');

  const { root } = await port.addCheckout({ branch: 'other', fill: async () => undefined });
  expect(root).toBe(join(directory, id));
  expect(existsSync(root)).toBe(true);
  // The lengths must match too, so the entry below `.new` has to be gone from the list.
  expect(await port.listWorktrees()).toMatchObject([{ id: 'live' }, { id, branch: 'other' }]);
});

test('Git isn’t started in another repository that a Git folder names as its checkout', async () => {
  const { folder, git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=x');
  mkdirSync(join(folder, 'sub'));
  const other = gitIn(join(folder, 'sub'));
  other('init', '--quiet');
  other('commit', '--quiet', '--allow-empty', '--message=x');
  const claimed = join(folder, '.git/worktrees/claimed');
  mkdirSync(claimed, { recursive: true });
  // `commondir` leads from `.git/worktrees/claimed` back to `.git`, so the entry belongs to this
  // repository and has `main` open, while `gitdir` names the Git folder of the other one.
  const records = { gitdir: 'sub/.git', HEAD: 'ref: refs/heads/main', commondir: '../..' };
  for (const [name, text] of Object.entries(records)) writeFileSync(join(claimed, name), text);

  const { port, save } = openProject({ repositoryPath: folder });
  await port.initStore();
  // `main` is read after the save has ended, so this compares the new revision and not the commit
  // before it.
  expect(await save(treeOf({ a: '1' }))).toBe(git('rev-parse', 'main'));
  // An index here would be the trace of a Git that had worked with the claimed entry.
  expect(existsSync(join(claimed, 'index'))).toBe(false);
});

test('tells when Git has asked for the words of a commit, but not when there was nothing to commit', async () => {
  const { folder, git } = createRepository();
  const { port } = openProject({ repositoryPath: folder });
  const isAsked = async () => (await port.commitAskedAt()) !== undefined;
  const write = (text: string) => writeFileSync(join(folder, 'a'), text);
  // The editor `false` fails at once, so a commit that asks for words ends without one. With
  // nothing staged, Git gives up before it opens an editor.
  const inVain = (...args: readonly string[]) =>
    expect(() => git('-c', 'core.editor=false', 'commit', ...args)).toThrow();
  write('1');
  git('add', '.');
  inVain();
  expect(await isAsked()).toBe(true);
  git('commit', '--quiet', '--message=By hand');
  expect(await isAsked()).toBe(false);
  write('2');
  for (const args of [[], ['--message=Nothing is staged']]) {
    inVain(...args);
    expect(await isAsked()).toBe(false);
  }
  // Amending needs nothing staged, so here Git does come to the editor, though the change to `a`
  // is still unstaged.
  inVain('--amend');
  expect(await isAsked()).toBe(true);
  git('commit', '--quiet', '--amend', '--message=Other words');
  git('add', '.');
  inVain();
  expect(await isAsked()).toBe(true);
});

test('checkouts are listed as they are after whatever the person’s own Git does', async () => {
  const { folder, git } = createRepository();
  const commit = ['commit', '--quiet', '--allow-empty', '--message=By hand'];
  git(...commit);
  const directory = temporaryFolder();
  const port = createNativeGitRevisionPort({
    repositoryPath: folder,
    checkouts: { projectId: 'project', directory },
  });
  const linked = join(directory, 'linked');
  // The steps build on each other. At `update-ref`, for example, HEAD leads over `alias` to
  // `trunk`, and `side` is one commit ahead: the project's commit changes while its HEAD file
  // stays the same.
  const steps = [
    commit,
    ['worktree', 'add', '--quiet', '-b', 'side', linked],
    ['-C', linked, ...commit],
    ['pack-refs', '--all'],
    ['branch', '--move', 'main', 'trunk'],
    ['checkout', '--quiet', '--detach'],
    ['symbolic-ref', 'refs/heads/alias', 'refs/heads/trunk'],
    ['symbolic-ref', 'HEAD', 'refs/heads/alias'],
    ['update-ref', 'refs/heads/trunk', 'side'],
    ['worktree', 'move', linked, join(directory, 'moved')],
    ['worktree', 'remove', join(directory, 'moved')],
  ];
  for (const step of steps) {
    // Listing before the step as well lets the port take in the old state, so anything it kept
    // from that would show up as a difference afterwards.
    await port.listWorktrees();
    git(...step);
    const listed = git('worktree', 'list', '--porcelain').split('\n');
    const found = await port.listWorktrees();
    // Each checkout becomes the three lines that Git prints for it, such as `worktree`, `HEAD` and
    // `detached`. Git's blank lines between checkouts are dropped, and the order counts.
    expect(
      found.flatMap(({ root, baseRevisionId, branch }) => [
        `worktree ${root}`,
        `HEAD ${baseRevisionId}`,
        branch === undefined ? 'detached' : `branch refs/heads/${branch}`,
      ]),
      step.join(' '),
    ).toEqual(listed.filter(Boolean));
  }
});

test('folders of branches follow the id of their project, and leave those of another clone alone', async () => {
  const { folder, git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=By hand');
  const copy = join(temporaryFolder(), 'copy');
  git('clone', '--quiet', folder, copy);
  const all = temporaryFolder();
  const open = async (repositoryPath: string, projectId: string) => {
    const checkouts = { projectId, directory: join(all, projectId) };
    const port = createNativeGitRevisionPort({ repositoryPath, checkouts });
    await port.initStore();
    return port;
  };
  const add = { branch: 'side', from: git('rev-parse', 'HEAD'), fill: async () => undefined };
  const theirs = await (await open(copy, 'new')).addCheckout(add);
  writeFileSync(join(theirs.root, 'unsaved'), 'theirs');
  const before = await (await open(folder, 'old')).addCheckout(add);
  writeFileSync(join(before.root, 'unsaved'), 'ours');

  // The same repository now comes with the id `new`, below whose directory the clone already has a
  // folder for `side`.
  const port = await open(folder, 'new');
  const [, ours] = await port.listWorktrees();
  // Both ids are equal as both come from the branch, yet the two texts in `unsaved` prove two
  // folders: a root can't be told from directory and id alone.
  expect(ours).toMatchObject({ id: theirs.id, projectId: 'new', branch: 'side' });
  expect(readFileSync(join(ours!.root, 'unsaved'), 'utf8')).toBe('ours');
  expect(gitIn(ours!.root)('status', '--porcelain')).toBe('?? unsaved');
  await port.removeCheckout(ours!.id);
  expect((await port.addCheckout(add)).id).toBe(theirs.id);
  expect(readFileSync(join(theirs.root, 'unsaved'), 'utf8')).toBe('theirs');
  expect(gitIn(copy)('worktree', 'list')).toContain(theirs.root);
});

test.each([
  ['beside the first one', 'old', false],
  ['beside it, with an id of its own', 'new', false],
  ['elsewhere', 'old', true],
])('a project that was copied %s leaves the folders of that alone', async (_where, id, isAway) => {
  const { folder, git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=By hand');
  const open = async (repositoryPath: string, projectId: string) => {
    // The directory lies beside the repository. Copies in the same parent folder therefore share
    // it if they have the same id, and a copy elsewhere gets another.
    const directory = join(repositoryPath, '../.qiv/checkouts', projectId);
    const port = createNativeGitRevisionPort({
      repositoryPath,
      checkouts: { projectId, directory },
    });
    await port.initStore();
    return port;
  };
  const add = { branch: 'side', from: git('rev-parse', 'HEAD'), fill: async () => undefined };
  const first = await open(folder, 'old');
  const theirs = await first.addCheckout(add);
  writeFileSync(join(theirs.root, 'unsaved'), 'theirs');
  const around = isAway ? temporaryFolder() : join(folder, '..');
  const [copy, later, last] = ['copy', 'later', 'last'].map((name) => join(around, name));
  // The copies take Git's records of worktrees along, so each of them names the first project's
  // folder as its own checkout of `side`.
  for (const place of [copy!, later!, last!]) cpSync(folder, place, { recursive: true });

  const ours = await (await open(copy!, id)).addCheckout(add);
  writeFileSync(join(ours.root, 'unsaved'), 'ours');
  expect(readFileSync(join(theirs.root, 'unsaved'), 'utf8')).toBe('theirs');
  expect((await first.listWorktrees())[1]).toMatchObject({ root: theirs.root, branch: 'side' });
  // With the first folder gone, the records in `later` lead nowhere, and it must still not take
  // over the folder of `copy`.
  await first.removeCheckout(theirs.id);
  await (await open(later!, id)).addCheckout(add);
  expect(readFileSync(join(ours.root, 'unsaved'), 'utf8')).toBe('ours');

  // `last` is opened before the first project makes its folder anew, so that folder appears while
  // the port is already in use.
  const opened = await open(last!, id);
  const next = await first.addCheckout(add);
  expect(await opened.personsFolderOf('side')).toBeUndefined();
  await opened.addCheckout(add);
  expect((await first.listWorktrees())[1]).toMatchObject({ root: next.root, branch: 'side' });
});

test('projects that are moved together keep their own folders, also where one is a copy of the other', async () => {
  const { folder, git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=By hand');
  const open = (repositoryPath: string) =>
    createNativeGitRevisionPort({
      repositoryPath,
      checkouts: {
        projectId: 'project',
        directory: join(repositoryPath, '../.qiv/checkouts/project'),
      },
    });
  const add = { branch: 'side', from: git('rev-parse', 'HEAD'), fill: async () => undefined };
  const { root } = await open(folder).addCheckout(add);
  writeFileSync(join(root, 'unsaved'), 'ours');
  cpSync(folder, join(folder, '../copy'), { recursive: true });
  const moved = join(temporaryFolder(), 'moved');
  // Renaming the parent moves both projects and the checkouts at once, so the absolute paths from
  // before fit neither project.
  renameSync(join(folder, '..'), moved);

  const [copy, first] = ['copy', 'project'].map((name) => open(join(moved, name)));
  // The copy is asked first and once more at the end, so that neither being early nor asking again
  // wins it the folder.
  for (const port of [copy!, first!, copy!]) await port.findMovedCheckouts();
  expect(await copy!.listWorktrees()).toHaveLength(1);
  const [, ours] = await first!.listWorktrees();
  expect(gitIn(ours!.root)('status', '--porcelain')).toBe('?? unsaved');
  expect((await copy!.addCheckout(add)).root).not.toBe(ours!.root);
  expect(readFileSync(join(ours!.root, 'unsaved'), 'utf8')).toBe('ours');
});

test.each([
  ['has gone on meanwhile', ['commit-tree', '-m', 'Later', '-p', 'side', 'side^{tree}']],
  ['is open in the project by now', ['symbolic-ref', 'HEAD', 'refs/heads/side']],
])('files of a moved checkout are put aside where its branch %s', async (_what, command) => {
  const { folder, git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=By hand');
  const open = (repositoryPath: string) =>
    createNativeGitRevisionPort({
      repositoryPath,
      checkouts: { projectId: 'project', directory: join(folder, '../.qiv/checkouts/project') },
    });
  const head = git('rev-parse', 'HEAD');
  const add = { branch: 'side', from: head, fill: async () => undefined };
  const { root } = await open(folder).addCheckout(add);
  writeFileSync(join(root, 'unsaved'), 'ours');
  const moved = join(folder, '../moved');
  // Only the repository moves. The checkout stays where it was, and the directory given to the
  // port stays the same.
  renameSync(folder, moved);

  const port = open(moved);
  // `commit-tree` prints the id of a new commit, to which `side` is then moved. `symbolic-ref`
  // prints nothing, so `later` is empty, the branch stays, and `head` is expected below.
  const later = gitIn(moved)(...command);
  if (later) await port.updateRef({ name: 'side', expectedHead: head, head: later });
  await port.findMovedCheckouts();
  expect(await port.listWorktrees()).toHaveLength(1);
  // In the second case this frees `side` again, as Git has a branch open in one worktree at a
  // time.
  gitIn(moved)('symbolic-ref', 'HEAD', 'refs/heads/main');
  expect(await port.addCheckout(add)).toMatchObject({ root, baseRevisionId: later || head });
  expect(existsSync(join(root, 'unsaved'))).toBe(false);
  // The new checkout has the old root, so the earlier files must have made way for it: they lie
  // beside it under a name with `.left-`.
  const left = readdirSync(join(root, '..')).find((name) => name.includes('.left-'));
  expect(readFileSync(join(root, '..', left!, 'unsaved'), 'utf8')).toBe('ours');
});
