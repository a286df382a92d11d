// How long switches and merges take beside "git switch" and "git merge", and merges of long texts.
//
// Among 5000 files, a switch or a merge starts Git four or five times, half of them beside other work, and flushes the volume
// twice for 1000 files. In the first switch since the start, a quarter of the thread's time goes into the ids of all files, and
// a sixth into starts of programs, which take long in a process with much memory. With 20,000 files, half of the time goes into
// writing them. Most of that is the file system's own: it frees the room of each replaced file, as it does for Git.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { InternalAuthority, NodeFsProvider, qivPathPolicy } from '@zorlen/filesystem';
import { decisionsInMemory } from '@zorlen/types/testing';
import { createBranchEffects } from './actors/branches.ts';
import { createCloudService } from './cloud/service.ts';
import { createNativeGitRevisionPort } from './git/port.ts';
import { mergeText } from './merge/text.ts';
import { createRevisionActors } from './service/actors.ts';

async function report(name: string, run: () => unknown): Promise<void> {
  const since = performance.now();
  await run();
  console.log(`${name}: ${Math.round(performance.now() - since)} ms`);
}

const git = (folder: string, ...args: readonly string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], {
    cwd: folder,
    stdio: ['ignore', 'ignore', 'inherit'],
  });

/** A repository with a branch that differs from the first one in so many files, and one in other files. */
function createRepository(folder: string, files: number, changed: number): void {
  const file = (index: number, text: string) =>
    `M 644 inline part-${Math.floor(index / 50)}/file-${index}.kcl\ndata ${text.length}\n${text}\n`;
  const some = (start: number, count: number, text: string) =>
    Array.from({ length: count }, (_, index) => file(start + index, text.repeat(100))).join('');
  const commit = (branch: string, from: string, changes: string) =>
    `commit refs/heads/${branch}\ncommitter a <a@b.c> 1 +0000\ndata 1\nx\n${from}${changes}\n`;
  const from = 'from refs/heads/main\n';
  const input = [
    commit('main', '', some(0, files, 'width = 1\n')),
    commit('side', from, some(0, changed, 'width = 2\n')),
    commit('other', from, some(files - changed, changed, 'width = 3\n')),
  ].join('');
  git(folder, 'init', '--quiet', '--initial-branch=main');
  execFileSync('git', ['fast-import', '--quiet'], { cwd: folder, input });
  git(folder, 'reset', '--quiet', '--hard');
  // Files that the disk doesn't have yet cost both sides other things than those of a project that is opened.
  execFileSync('sync');
  execFileSync('sleep', ['2.1']);
}

const signal = new AbortController().signal;

for (const [files, changed] of [
  [1000, 10],
  [5000, 1000],
  [50_000, 20_000],
] as const) {
  console.log(`\n${changed} of ${files} files`);
  const [theirs, folder, locks] = ['a', 'b', 'c'].map((name) =>
    mkdtempSync(join(tmpdir(), `qiv-bench-${name}-`)),
  ) as [string, string, string];
  const authority = new InternalAuthority({ directory: locks });
  try {
    createRepository(theirs, files, changed);
    await report('git switch', () => git(theirs, 'switch', '--quiet', 'side'));
    await report('git merge', () => git(theirs, 'merge', '--quiet', '--message=x', 'other'));

    createRepository(folder, files, changed);
    authority.admit(folder);
    const port = createNativeGitRevisionPort({
      repositoryPath: folder,
      checkouts: { projectId: 'bench', directory: locks },
    });
    const actors = await createRevisionActors({
      workspaceRoot: folder,
      projectId: 'bench',
      decisions: decisionsInMemory(),
      computer: 'bench',
      cloud: createCloudService(() => undefined),
      port,
      openFolder: (root) => ({
        files: new NodeFsProvider(root, { policy: qivPathPolicy }),
        writer: authority.open(root),
      }),
      warn: console.warn,
    });
    await port.initStore();
    writeFileSync(join(folder, '.git/info/exclude'), '.gitignore\n');
    const branches = createBranchEffects(actors);
    const [live] = await port.listWorktrees();
    await report('first look at the files', () => actors.captures.capture(live!));
    await report('switch', () => branches.switchBranch({ branch: 'side' }, signal));
    await report('merge', () => branches.mergeBranch({ branch: 'other', into: 'side' }, signal));
    await actors.operations.settled();
  } finally {
    await authority.close();
    for (const one of [theirs, folder, locks]) rmSync(one, { recursive: true, force: true });
  }
}

const lines = Array.from({ length: 4000 }, (_, index) => `line ${index}\n`);
const edited = (offset: number) =>
  lines.map((line, index) => (index % 40 === offset ? `${offset} ${line}` : line)).join('');
const texts = { base: lines.join(''), ours: edited(3), theirs: edited(23) };
console.log('\nTexts of 4000 lines');
await report('merge', () => mergeText(texts));
