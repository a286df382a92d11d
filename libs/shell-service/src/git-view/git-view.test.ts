/*
 * Checks the view writer against real repositories, which the installed Git makes in temporary
 * folders. openRepository gives a test its own repository with one commit and a function that
 * writes the view beside the checkout. The first test then lets Git work through that view and
 * compares what it finds. Repositories that must be refused are changed first and have to give
 * undefined. The parsers of the index, the packed refs and the settings are also called directly,
 * with input made for single edge cases.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { gitDirectories } from './git-directories.ts';
import { writeGitView } from './git-view.ts';
import { indexEntriesEnd, indexExtensions } from './index-file.ts';
import { packedBranchesAndTags } from './references.ts';
import { formatSettings } from './settings.ts';

/**
 * This replaces the whole environment of the process instead of adding to it, so the settings of
 * whoever runs the tests can't change a result. A commit needs a name and an email, which no
 * settings file supplies here.
 */
const environment = {
  PATH: process.env['PATH'],
  GIT_CONFIG_GLOBAL: '/dev/null',
  GIT_CONFIG_SYSTEM: '/dev/null',
  GIT_AUTHOR_NAME: 'a',
  GIT_AUTHOR_EMAIL: 'a@b',
  GIT_COMMITTER_NAME: 'a',
  GIT_COMMITTER_EMAIL: 'a@b',
};

function openRepository(...options: string[]) {
  // gitDirectories returns real paths. The temporary folder may itself lie behind a link, as on
  // macOS, and then the expected paths would differ.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-view-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const checkout = join(folder, 'project');
  const git = (...words: string[]) =>
    execFileSync('git', words, { cwd: checkout, env: environment, encoding: 'utf8' });
  // The git helper can't run this, because its working folder, the checkout, only comes to exist
  // here.
  execFileSync('git', ['init', '-q', '-b', 'main', ...options, checkout], { env: environment });
  writeFileSync(join(checkout, 'a.txt'), 'one\n');
  git('add', '.');
  git('commit', '-qm', 'First');
  // Nothing is written until a test calls this, so it can change the repository first. It works
  // once per repository: the files are created with the "wx" flag, which fails on a file that
  // exists.
  const view = () => writeGitView(checkout, join(folder, 'view'));
  return { folder, checkout, git, view };
}

test.each([
  ['a plain repository', []],
  ['a repository with long ids', ['--object-format=sha256']],
])('Git reads %s through its view, but finds no remote, hook or other ref', async (_, options) => {
  const { checkout, git, view, folder } = openRepository(...options);
  git('remote', 'add', 'origin', 'https://example.com/secret');
  git('branch', 'feature/wide');
  git('tag', 'v1');
  git('update-ref', 'refs/private/x', 'HEAD');
  // This moves the refs made so far into packed-refs. The branch made next lies in a file of its
  // own, so the view has to join both sources.
  git('pack-refs', '--all');
  git('branch', 'loose');
  // The file and the index are as old as each other, as when somebody saves right after a commit.
  const [file, index] = [join(checkout, 'a.txt'), join(checkout, '.git/index')];
  utimesSync(file, 1e9, 1e9);
  // The refresh records the file's time in the index, so it has to come after that time is set and
  // before the content changes.
  git('update-index', '--refresh');
  utimesSync(index, 1e9, 1e9);
  // The new text has four bytes like the old one, and the old time is put back afterwards. Neither
  // size nor modification time tells of the change, so the view's index must keep its time for Git
  // to compare the content.
  writeFileSync(file, 'two\n');
  utimesSync(file, 1e9, 1e9);
  expect(await view()).toEqual({
    directory: join(folder, 'view'),
    objects: join(checkout, '.git/objects'),
  });
  const seen = (...words: string[]) =>
    execFileSync('git', words, {
      cwd: checkout,
      env: { ...environment, GIT_DIR: join(folder, 'view'), GIT_WORK_TREE: checkout },
      encoding: 'utf8',
    });
  expect(seen('for-each-ref', '--format=%(refname)').trim().split('\n')).toEqual([
    'refs/heads/feature/wide',
    'refs/heads/loose',
    'refs/heads/main',
    'refs/tags/v1',
  ]);
  expect(seen('status', '--short')).toBe(' M a.txt\n');
  expect(seen('diff')).toContain('+two');
  // The view holds no objects itself, so this works only when its alternates file leads to those
  // of the repository.
  expect(seen('log', '--format=%s', 'v1')).toBe('First\n');
  expect(seen('remote')).toBe('');
});

test('a worktree has its own head and index, and one that points elsewhere has no view', async () => {
  const { git, folder, checkout } = openRepository();
  const worktree = join(folder, 'other');
  git('worktree', 'add', '-q', '-b', 'side', worktree);
  expect(await gitDirectories(worktree)).toEqual({
    gitDirectory: join(checkout, '.git/worktrees/other'),
    commonDirectory: join(checkout, '.git'),
  });
  expect(await writeGitView(worktree, join(folder, 'view'))).toBeDefined();
  expect(await readFile(join(folder, 'view/HEAD'), 'utf8')).toBe('ref: refs/heads/side\n');
  // The folder names the real repository as its common directory but doesn't lie in that
  // repository's "worktrees" folder. Its own claim to belong there is not enough.
  await mkdir(join(folder, 'false'));
  await writeFile(join(folder, 'false/commondir'), '../project/.git');
  await writeFile(join(worktree, '.git'), `gitdir: ${folder}/false\n`);
  expect(await gitDirectories(worktree)).toBeUndefined();
});

// Each case pairs the end of the test's title with a function that spoils a good repository. That
// function may return a promise or a plain value, as the test awaits either.
test.each<[string, (repository: ReturnType<typeof openRepository>) => unknown]>([
  ['is not on a branch', ({ git }) => git('checkout', '-q', '--detach')],
  ['splits its index', ({ git }) => git('update-index', '--split-index')],
  [
    'has a branch file with other content',
    ({ checkout }) => writeFile(join(checkout, '.git/refs/heads/odd'), 'nothing\n'),
  ],
  [
    'keeps its refs in a table', // which only newer versions of Git can make
    ({ git }) => git('config', 'extensions.refStorage', 'reftable'),
  ],
  [
    'has 30,000 refs',
    ({ git, checkout }) => {
      // The id is a real one and each line is well formed, so it is the number that counts: 30,000
      // is above the limit of 20,000 refs.
      const id = git('rev-parse', 'HEAD').trim();
      const lines = Array.from({ length: 30_000 }, (_, index) => `${id} refs/tags/t${index}\n`);
      return writeFile(join(checkout, '.git/packed-refs'), lines.join(''));
    },
  ],
  [
    'is a link',
    ({ git, checkout, folder }) => {
      git('--version');
      execFileSync('mv', [join(checkout, '.git'), join(folder, 'moved')]);
      // The link leads to a complete repository, but lstat doesn't follow it and so reports
      // neither a file nor a directory.
      symlinkSync(join(folder, 'moved'), join(checkout, '.git'));
    },
  ],
])('a repository that %s has no view', async (_, spoil) => {
  const repository = openRepository();
  await spoil(repository);
  expect(await repository.view()).toBeUndefined();
});

test('an index is read in each version', () => {
  const { checkout, git } = openRepository();
  for (const name of ['lib/long-name-1', 'lib/long-name-2', 'x'.repeat(200)]) {
    execFileSync('mkdir', ['-p', join(checkout, 'lib')]);
    writeFileSync(join(checkout, name), name);
  }
  git('add', '-N', 'lib'); // needs extended flags
  git('add', 'x'.repeat(200));
  for (const version of ['2', '3', '4']) {
    if (version === '2') git('add', '.');
    // The untracked cache is forced so that the index has an extension to find, "UNTR". Its name
    // comes out right only if the entries before it were measured exactly.
    git('update-index', '--index-version', version, '--force-untracked-cache');
    const bytes = execFileSync('cat', [join(checkout, '.git/index')]);
    expect(indexExtensions(bytes), `version ${version}`).toContain('UNTR');
    // With the last byte gone, the place where the checksum should begin moves forward by one, and
    // the extensions no longer end exactly there.
    expect(indexExtensions(bytes.subarray(0, -1))).toBeUndefined();
  }
  // An entry that ends on a multiple of eight is followed by eight zeros.
  const aligned = Buffer.alloc(12 + 72 + 8 + 20, 0);
  // The path begins after 62 bytes of the entry: 40 of file data, 20 of id and 2 of flags. Ten
  // letters bring it to 72, and the zeros fill it up to 80, not 72.
  aligned.fill('a', 12 + 62, 12 + 72);
  const shape = { version: 2, entries: 1, idBytes: 20, end: 12 + 80 };
  expect(indexEntriesEnd(aligned, shape)).toBe(12 + 80);
});

test('only branches and tags are kept of packed refs', () => {
  const id = 'a'.repeat(40);
  const header = '# pack-refs with: peeled fully-peeled sorted \n';
  const tag = `${id} refs/tags/v1\n^${id}\n`;
  const others = `${id} refs/remotes/origin/main\n^${id}\n`;
  // A "^" line belongs to the ref before it, so it is dropped with the remote's branch but kept
  // with the tag.
  expect(packedBranchesAndTags(header + others + tag)).toBe(header + tag);
  expect(packedBranchesAndTags(header)).toBe('');
  // The second space makes the name empty, and a line of another form rejects the whole text
  // instead of being skipped.
  expect(packedBranchesAndTags(`${id}  refs/heads/main\n`)).toBeUndefined();
});

test('the format of a repository is read from its settings', () => {
  const lfs = 'clean = git-lfs clean -- %f\n smudge = git-lfs smudge -- %f\n required = true\n';
  expect(formatSettings('[core] ; x\n repositoryFormatVersion = 1 ; later')).toEqual({
    repositoryFormatVersion: '1',
    lfsFilter: false,
  });
  // One unknown key, or "LFS" in capitals, is enough to lose the filter: subsection names are
  // compared with their case, unlike section names.
  for (const [text, lfsFilter] of [
    [`[filter "lfs"]\n${lfs}`, true],
    [`[filter.lfs]\n${lfs}`, true],
    [`[filter "lfs"]\n${lfs}extra = sh`, false],
    [`[filter "LFS"]\n${lfs}`, false],
    ['[core]\nbare = false', false],
  ] as const) {
    expect(formatSettings(text), text).toMatchObject({ repositoryFormatVersion: '0', lfsFilter });
  }
});
