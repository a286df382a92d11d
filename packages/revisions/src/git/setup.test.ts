/*
 * Checks how a project folder is opened, on repositories made in temporary folders. The tests
 * build a repository with the person's Git, bend it in one way, open it through `openProject` and
 * look at the answer of `initStore`. Many also look at the disk afterwards, since a refusal must
 * leave no trace and a takeover must leave the person's files, index and settings as they were.
 */
import { execFileSync } from 'node:child_process';
import {
  chownSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { writeEndlessTree } from '../fixtures/endless-tree.ts';
import {
  createRepository,
  gitIn,
  temporaryFolder,
  type PersonsGit,
} from '../fixtures/git-folder.ts';
import { openProject, treeOf } from '../fixtures/revisions.ts';
import { generatedIgnoreContent } from '../large-objects/generated-blocks.ts';

const write = (folder: string, path: string, text = '') => {
  // Makes the folders above the file first, so tests can name nested paths straight away.
  mkdirSync(join(folder, path, '..'), { recursive: true });
  writeFileSync(join(folder, path), text);
};

test('takes over a repository that the person made, and leaves its files alone', async () => {
  const { folder, git } = createRepository();
  write(folder, 'part.kcl', 'width = 1\n');
  write(folder, '.gitignore', 'out/\n');
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  // Staged but not committed, so the index differs from the latest revision. The status below
  // shows whether the takeover kept it so.
  write(folder, 'staged.txt');
  git('add', 'staged.txt');

  const { port } = openProject({ repositoryPath: folder });
  await port.initStore();
  expect(git('status', '--porcelain')).toBe('A  staged.txt');
  expect(git('config', '--local', '--list')).not.toContain('lfs');
  write(folder, '.qiv/artifacts/x');
  write(folder, '.qiv/parameters/x');
  // Git folds an untracked folder into one line, so this doesn't show that `.qiv/artifacts/` is
  // ignored while `.qiv/parameters/` is not. The next check does.
  expect(git('status', '--porcelain')).toBe('A  staged.txt\n?? .qiv/');
  expect(await port.ignoredPaths()).toEqual({ paths: ['.qiv/artifacts/'], odd: [] });
});

test.each<[string, (git: PersonsGit, folder: string) => void, string]>([
  [
    'the application’s own records',
    (_git, folder) => write(folder, '.qiv/artifacts/a.json'),
    '.qiv/artifacts/a.json is a path Qiv reserves for its own records.',
  ],
])('refuses a repository with %s, and says why', async (_name, prepare, reason) => {
  const { folder, git } = createRepository();
  write(folder, 'part.kcl');
  // Runs before `git add`, so what it writes becomes part of the commit. Lying in the folder alone
  // would be another case.
  prepare(git, folder);
  git('add', '.');
  git('commit', '--quiet', '--allow-empty', '--message=x');
  // Kept to show that the refusal comes before anything is written to the repository.
  const before = readFileSync(join(folder, '.git/info/exclude'), 'utf8');
  await expect(openProject({ repositoryPath: folder }).port.initStore()).rejects.toMatchObject({
    code: 'INVALID_REPOSITORY',
    message: expect.stringContaining(reason),
  });
  expect(readFileSync(join(folder, '.git/info/exclude'), 'utf8')).toBe(before);
});

test('refuses a repository with a billion files at once, whoever has begun it', async () => {
  const { folder, git } = createRepository();
  // The commit is made from a tree id and the branch set by hand, so the files never have to exist
  // in the index or on the disk.
  const head = git('commit-tree', writeEndlessTree(git), '-m', 'x');
  git('update-ref', 'refs/heads/main', head);
  const reason = 'its latest revision has more than 5 million files';
  // The second round has the ignore file that Qiv generates, so the folder looks like a project
  // that was begun here. The limit has to hold for that one too.
  for (const ignores of ['', generatedIgnoreContent(undefined, [])]) {
    write(folder, '.gitignore', ignores);
    await expect(openProject({ repositoryPath: folder }).port.initStore()).rejects.toThrow(reason);
  }
});

test('refuses worktrees, bare repositories and Git folders of others', async () => {
  const { folder, git } = createRepository();
  // Gives `git worktree add` a commit to check out.
  git('commit', '--quiet', '--allow-empty', '--message=x');
  const worktree = join(temporaryFolder(), 'tree');
  git('worktree', 'add', '--quiet', worktree);
  const bare = temporaryFolder();
  gitIn(bare)('init', '--quiet', '--bare');
  const linked = temporaryFolder();
  // The folder looks like a repository of its own, but its `.git` is a link into the first one.
  symlinkSync(join(folder, '.git'), join(linked, '.git'));
  const broken = createRepository().folder;
  writeFileSync(join(broken, '.git/HEAD'), 'nonsense');
  const elsewhere = createRepository();
  elsewhere.git('config', 'core.worktree', folder);
  const shared = createRepository().folder;
  // Git reads `commondir` to find the folder that holds the shared refs and objects, so this
  // repository would in truth write into the first one.
  writeFileSync(join(shared, '.git/commondir'), join(folder, '.git'));

  for (const [repositoryPath, reason] of [
    [worktree, `kept in ${folder}, so Qiv can’t save it here. Open that folder instead.`],
    [bare, 'bare repository'],
    [linked, `kept in ${folder},`],
    [broken, 'Git does not open it'],
    [elsewhere.folder, 'another folder for its files'],
    [shared, 'another folder as its common directory'],
  ] as const) {
    const { port } = openProject({ repositoryPath });
    await expect(port.initStore()).rejects.toMatchObject({
      code: 'INVALID_REPOSITORY',
      message: expect.stringContaining(reason),
    });
  }
});

// Only root may give files to another account, so the test is skipped for everyone else, and on
// Windows, where `getuid` doesn't exist.
test.runIf(process.getuid?.() === 0)(
  'tells how folders of another account can be used',
  async () => {
    const { folder } = createRepository();
    const backup = createRepository().folder;
    for (const path of [folder, backup]) {
      // The empty name stands for the folder itself. Only it and its `.git` change hands, not what
      // is inside them.
      for (const name of ['', '.git']) chownSync(join(path, name), 65_534, 65_534);
    }
    const waysOut = (path: string) => ({
      message: expect.stringMatching(
        `belongs to another account.* sudo chown -R "\\$USER" '${path}.* safe.directory '?${path}`,
      ),
    });
    const { port } = openProject({ repositoryPath: folder });
    await expect(port.initStore()).rejects.toMatchObject(waysOut(folder));
    const remote = { name: 'backup', url: pathToFileURL(backup).href };
    const own = openProject({ repositoryPath: createRepository().folder }).port;
    // The project here belongs to the right account and only the backup doesn't, so the advice has
    // to name the backup's path.
    await expect(own.listRemoteRefs(remote)).rejects.toMatchObject(waysOut(backup));
  },
);

test.each([
  ['logs/HEAD', '.bashrc'], // gets a line with each revision
  ['logs/refs/heads/main', '.bashrc'],
  ['packed-refs', '.profile'],
  ['objects/pack', '.'],
  ['qiv', '.'],
  ['hooks/post-merge', '.profile'], // Git LFS writes some
])('nothing is written through a link at .git/%s', async (path, target) => {
  const { folder, git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=x');
  write(folder, '.gitignore', generatedIgnoreContent(undefined, [])); // as of a project that was begun here
  const home = temporaryFolder();
  write(home, '.bashrc', 'mine');
  const link = join(folder, '.git', path);
  // What Git has put there must go first, as a link can't be made over it. The folder above is
  // made anew because it may not exist yet.
  rmSync(link, { recursive: true, force: true });
  mkdirSync(dirname(link), { recursive: true });
  symlinkSync(join(home, target), link);

  const { port, save } = openProject({ repositoryPath: folder });
  const opening = port.initStore();
  // A linked hook doesn't stop the project from opening. What counts is that neither opening nor
  // saving writes through it.
  if (path.startsWith('hooks')) {
    await opening;
    await save(treeOf({ a: '1' }));
  } else await expect(opening).rejects.toThrow(`its .git/${path} is a link to another place`);
  // `.profile` doesn't exist in this folder, so a write through a link to it would create it and
  // show up here. A line added to `.bashrc` shows up in the next check.
  expect(readdirSync(home)).toEqual(['.bashrc']);
  expect(readFileSync(join(home, '.bashrc'), 'utf8')).toBe('mine');
});

test.each(['HEAD', 'config', 'packed-refs', 'index', 'refs/heads/main', 'shallow', 'object'])(
  'a pipe in place of .git/%s is told at once, and nobody waits for it',
  async (name) => {
    const { folder, git } = createRepository();
    git('commit', '--quiet', '--allow-empty', '--message=x');
    const head = git('rev-parse', 'HEAD');
    // A loose object lies in a folder named after the first two characters of its id: `ab12…` is
    // at `objects/ab/12…`.
    const path = name === 'object' ? `objects/${head.slice(0, 2)}/${head.slice(2)}` : name;
    const pipe = join(folder, '.git', path);
    rmSync(pipe, { force: true });
    // Opening a pipe for reading blocks until somebody writes to it, so a file that is opened
    // without a look at its kind would hang the test until it times out. `mkfifo` fails where a
    // file exists, hence the removal before.
    execFileSync('mkfifo', [pipe]);
    const { port } = openProject({ repositoryPath: folder });
    await expect(port.initStore()).rejects.toThrow(`its .git/${path} is a pipe`);
  },
);

test('a project inside another repository gets its own', async () => {
  const { folder, git } = createRepository();
  const project = join(folder, 'models/bracket');
  mkdirSync(project, { recursive: true });
  const { port, save } = openProject({ repositoryPath: project });
  await port.initStore({ additionalIgnores: ['/out/'] });
  await save(treeOf({ a: '1' }));
  expect(existsSync(join(project, '.git'))).toBe(true);
  expect(readFileSync(join(project, '.gitignore'), 'utf8')).toContain('/out/');
  // Git looks for a repository in the folders above as well. Had the project used the outer one,
  // the saved revision would have left a ref there.
  expect(git('for-each-ref')).toBe('');
});

test('reading a repository starts none of its programs', async () => {
  const { folder, git } = createRepository();
  write(folder, 'a', '1');
  git('add', '.');
  git('commit', '--quiet', '--message=x');
  const trap = join(folder, '.git/trap');
  // Leaves a file behind when it is run. Nothing deletes that file, so the one check at the end
  // covers all steps.
  writeFileSync(trap, `#!/bin/sh\ntouch ${folder}/sprung\n`, { mode: 0o755 });
  for (const hook of ['reference-transaction', 'post-index-change', 'pre-commit']) {
    writeFileSync(join(folder, '.git/hooks', hook), readFileSync(trap), { mode: 0o755 });
  }
  for (const name of ['core.fsmonitor', 'core.sshCommand', 'core.pager', 'diff.external']) {
    git('config', name, trap);
  }
  git('config', 'remote.origin.url', 'ssh://nowhere/x');
  git('config', 'remote.origin.promisor', 'true');
  // Makes the repository a partial clone: Git fetches a missing object from `origin`, and for an
  // `ssh:` address that starts `core.sshCommand`, which is the trap.
  git('config', 'extensions.partialClone', 'origin');

  const { port, save } = openProject({ repositoryPath: folder });
  await port.initStore();
  const head = (await port.readHead())!.head!;
  await port.readTree(head);
  await port.readRevision('a'.repeat(40)); // a promise of the remote's, as far as Git knows
  await port.ignoredPaths();
  // Saving touches refs and files, the occasion for the hooks set above.
  await save(treeOf({ a: '2' }));
  expect(existsSync(join(folder, 'sprung'))).toBe(false);
});

test('tells when Git is not there', async () => {
  // Nothing exists at this path, so the failure must be told as a missing Git and not as a bad
  // repository.
  const { port } = openProject({ gitExecutable: '/nowhere/git' });
  await expect(port.initStore()).rejects.toMatchObject({ code: 'ENGINE_UNAVAILABLE' });
});
