// What ignore rules have left out stays on this computer, whatever becomes of the rules. Plain Git says what is in the history.

import { execFileSync } from 'node:child_process';
import { existsSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import {
  createRepository,
  gitIn,
  temporaryFolder,
  type PersonsGit,
} from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

type Project = Awaited<ReturnType<typeof openWorkedProject>>;

/** A project with keys that were ignored from their first day on, and an earlier branch without ignore rules. */
async function openWithKeys() {
  const { folder, git } = createRepository();
  const host = join(temporaryFolder(), 'host.git');
  git('init', '--quiet', '--bare', '--initial-branch=main', host);
  const open = () => openWorkedProject(folder);
  const project = await openWorkedProject(folder, { 'a.scad': 'cube(1);\n' });
  const { write, save } = project;
  write('.gitignore', 'other\n');
  await save();
  git('branch', 'old');
  write('.gitignore', '.env*\n');
  write('parts/.gitignore', '*.key\n!public.key\n');
  write('parts/public.key', 'for everybody');
  await save();
  write('.env', 'secret');
  write('parts/my.key', 'secret');
  await save();
  await project.ask({ type: 'connect', kind: 'git', url: `file://${host}` });
  await backedUp(project);
  return { project, open, folder, git, host };
}

const backedUp = ({ revisions }: Project) =>
  eventually(() => expect(revisions.status.sync.state).toBe('backedUp'));

type Opened = Awaited<ReturnType<typeof openWithKeys>>;

/** Another computer takes the rules out and saves. */
async function pushWithoutRules({ host }: Opened) {
  const copy = join(temporaryFolder(), 'copy');
  gitIn(host)('clone', '--quiet', host, copy);
  removeRules(gitIn(copy));
  gitIn(copy)('push', '--quiet', 'origin', 'HEAD:main');
}

function removeRules(git: PersonsGit): void {
  git('rm', '--quiet', '.gitignore', 'parts/.gitignore');
  git('commit', '--quiet', '--message=No rules');
}

const ways: readonly [what: string, go: (opened: Opened) => Promise<Project | void>][] = [
  [
    'a return',
    async ({ project, git }) => {
      const done = await project.do({ type: 'restore', revisionId: git('rev-parse', 'old') });
      expect(done).toMatchObject({ type: 'toast.restored' });
    },
  ],
  [
    'a switch',
    async ({ project }) => {
      expect(await project.verb('switch', 'old')).toMatchObject({ type: 'toast.branch' });
    },
  ],
  [
    'a merge',
    async ({ project, git }) => {
      const beside = join(temporaryFolder(), 'beside');
      git('worktree', 'add', '--quiet', '-b', 'bare', beside);
      removeRules(gitIn(beside));
      git('worktree', 'remove', beside);
      expect(await project.verb('mergeBranch', 'bare')).toMatchObject({ type: 'toast.branch' });
    },
  ],
  [
    'changes of another computer',
    async (opened) => {
      await pushWithoutRules(opened);
      await opened.project.ask({ type: 'retryRemote' });
      await eventually(() => expect(existsSync(join(opened.folder, '.gitignore'))).toBe(false));
    },
  ],
  ['one’s own Git', async ({ git }) => void git('checkout', '--quiet', 'old')],
  [
    'one’s own Git while the project is closed',
    async ({ project, git, open }) => {
      await project.close();
      git('checkout', '--quiet', 'old');
      return open();
    },
  ],
];

test.each(ways)('ignored keys stay here after %s', async (_what, go) => {
  const opened = await openWithKeys();
  const { folder, git, host } = opened;
  const project = (await go(opened)) ?? opened.project;
  const { write, save } = project;
  await save();
  write('a.scad', 'cube(2);\n');
  write('.env~', 'secret');
  write('parts/second.key', 'secret');
  write('parts/new/public.key', 'for everybody');
  await save();
  await save();
  expect(git('show', 'HEAD:a.scad')).toBe('cube(2);');
  expect(git('status', '--porcelain')).toBe('');
  expect(git('ls-files')).toContain('parts/new/public.key');
  await backedUp(project);
  for (const repository of [folder, host]) {
    const saved = gitIn(repository)('log', '--all', '--format=', '--name-only');
    expect(saved).toContain('a.scad');
    expect(saved).not.toMatch(/\.env|my\.key|second\.key/);
  }
  expect(project.read('.env')).toBe('secret');
});

const oddities: readonly [what: string, path: string, make: (path: string) => void][] = [
  ['a pipe', 'parts/.gitignore', (path) => void execFileSync('mkfifo', [path])],
  ['a pipe in the top folder', '.gitignore', (path) => void execFileSync('mkfifo', [path])],
  [
    'a file of a terabyte without any bytes',
    'parts/.gitignore',
    (path) => {
      writeFileSync(path, '');
      truncateSync(path, 2 ** 40);
    },
  ],
];

test.each(oddities)(
  'an ignore file that is %s keeps no edit elsewhere from being saved',
  async (_what, path, make) => {
    const project = await openWorkedProject(undefined, {
      '.gitignore': '*.log\n',
      'a.scad': 'cube(1);',
      'parts/b.scad': 'cube(1);',
      'parts/.gitignore': '*.key\n',
    });
    const { folder, git, write, save, revisions } = project;
    rmSync(join(folder, path));
    make(join(folder, path));
    write('a.scad', 'cube(2);');
    write('new.scad', 'cube(3);');
    write('run.log', 'mine');
    write('parts/my.key', 'secret');
    expect(await save()).toMatchObject({ status: 'saved' });
    expect(git('show', '--format=', '--name-only')).toBe('a.scad\nnew.scad');
    expect(revisions.status.unsaved).toEqual({ count: 1, path, reason: 'rules' });

    rmSync(join(folder, path));
    write(path, '*.key\n*.log\n');
    write('parts/b.scad', 'cube(2);');
    await save();
    expect(git('show', '--format=', '--name-only')).toBe(`${path}\nparts/b.scad`);
    expect(revisions.status.unsaved).toBeUndefined();
  },
);
