// How long saves take beside "git add -A && git commit", and the log beside "git log".
// A first save of many files spends most of its time in "git fast-import". Later ones spend it on starting Git three times:
// each start copies the page tables of this process, which takes 10 to 20 ms. The rest is Git writing the index.
// An asked save looks through all files again, and so does Git. Threads digest what the disk tells of each folder meanwhile,
// and only folders with another digest are compared. With 50,000 files, such a save takes 0.25 to
// 0.3 s through the whole service, and "git add -A && git commit" 0.23 s. Most of that are four starts of Git.
// The opening of a new folder reads all files while "git fast-import" stores what isn't held in memory. Then the store is asked
// for these, which takes a tenth, and gets the others. An opening later on reads only files that have changed since, and the
// next save asks the store only for folders that the revision before hasn't.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { NodeFsProvider, qivPathPolicy } from '@zorlen/filesystem';
import { captureRevisionTree } from './capture/capture.ts';
import type { NewRevision } from './contract/port.ts';
import { ImmutableRevisionTree } from './contract/tree.ts';
import { createProjectOpener } from './fixtures/open-projects.ts';
import { createNativeGitRevisionPort } from './git/port.ts';
import { readHistory, searchHistory } from './history/listings.ts';

async function report<Result>(name: string, run: () => Promise<Result> | Result): Promise<Result> {
  const delays = monitorEventLoopDelay({ resolution: 5 });
  delays.enable();
  const since = performance.now();
  const result = await run();
  const milliseconds = performance.now() - since;
  delays.disable();
  const pause = Math.round(delays.max / 1e6);
  console.log(`${name}: ${Math.round(milliseconds)} ms, longest pause ${pause} ms`);
  return result;
}

const revisionOf = (tree: ImmutableRevisionTree, parents: readonly string[]): NewRevision => ({
  tree,
  parents,
  provenance: {
    source: 'user',
    actor: { kind: 'person', id: 'ada', name: 'Ada' },
    capture: 'save',
    via: 'bench',
    createdAt: Date.now(),
  },
  summary: { generated: 'Saved' },
});

function createProject(count: number, folder = mkdtempSync(join(tmpdir(), 'qiv-bench-'))): string {
  for (let index = 0; index < count; index += 1) {
    const parent = join(folder, `part-${Math.floor(index / 50)}`);
    if (index % 50 === 0) mkdirSync(parent, { recursive: true });
    writeFileSync(join(parent, `file-${index}.kcl`), `width = ${index}\n`.repeat(100));
  }
  return folder;
}

const git = (folder: string, ...args: readonly string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], {
    cwd: folder,
    maxBuffer: Infinity,
  });

const exclude = (path: string) => !qivPathPolicy.classify(path).versioned;

for (const count of [1000, 10_000, 50_000]) {
  console.log(`\n${count} files`);
  const folder = createProject(count);
  const theirs = createProject(count);
  try {
    git(theirs, 'init', '--quiet');
    await report('git add -A && git commit, first', () => {
      git(theirs, 'add', '--all');
      git(theirs, 'commit', '--quiet', '--message=x');
    });
    writeFileSync(join(theirs, 'part-0/file-0.kcl'), 'changed');
    await report('git add -A && git commit, one file', () => {
      git(theirs, 'add', '--all');
      git(theirs, 'commit', '--quiet', '--message=x');
    });

    const port = createNativeGitRevisionPort({ repositoryPath: folder });
    const files = new NodeFsProvider(folder);
    await port.initStore();
    const save = async (tree: ImmutableRevisionTree, head?: string) => {
      const { commitId } = await port.writeRevision(revisionOf(tree, head ? [head] : []));
      await port.updateRef({ name: 'main', expectedHead: head, head: commitId });
      return commitId;
    };
    const first = await report('first capture', () => captureRevisionTree(files, { exclude }));
    const head = await report('first save', () => save(first));
    writeFileSync(join(folder, 'part-0/file-0.kcl'), 'changed');
    const changedPaths = ['part-0/file-0.kcl'];
    const second = await report('capture of one file', () =>
      captureRevisionTree(files, { exclude, previous: first, changedPaths }),
    );
    await report('save of one file', () => save(second, head));
    await report('capture of everything again', () =>
      captureRevisionTree(files, { exclude, previous: second }),
    );
  } finally {
    for (const one of [folder, theirs]) rmSync(one, { recursive: true, force: true });
  }
}

console.log('\n50000 files, through the whole service');
const around = mkdtempSync(join(tmpdir(), 'qiv-bench-'));
try {
  const project = createProject(50_000, join(around, 'project'));
  const projects = createProjectOpener(around);
  const open = () => projects.open(project);
  let revisions = await report('opening of a new folder', open);
  for (const number of [1, 2, 3, 4]) {
    await wait(3000); // files that were written a moment ago are read again
    writeFileSync(join(project, 'part-0/file-0.kcl'), `changed ${number}`);
    await report(`asked save of one file, ${number}`, () => revisions.save());
  }
  await wait(3000);
  await revisions.close();
  revisions = await report('opening again', open);
  await revisions.close();
  for (let index = 0; index < 50_000; index += 100) {
    writeFileSync(join(project, `part-${index / 50}/file-${index}.kcl`), 'changed meanwhile');
  }
  revisions = await report('opening after 500 files have changed', open);
  await report('save of these', () => revisions.save());
  await revisions.close();
  projects.close();
} finally {
  rmSync(around, { recursive: true, force: true });
}

/** A repository in which each revision changes one of 30 files. */
async function openLongHistory(folder: string, count: number) {
  const port = createNativeGitRevisionPort({ repositoryPath: folder });
  await port.initStore();
  const commits = Array.from(
    { length: count },
    (_, index) =>
      `commit refs/heads/main\ncommitter a <a@b.c> ${index} +0000\ndata 1\nx\nM 644 inline part-${index % 30}.step\ndata <<\n${index}\n\n`,
  );
  execFileSync('git', ['fast-import', '--quiet'], { cwd: folder, input: commits.join('') });
  return port;
}

console.log('\n4000 revisions of 30 files');
const worked = mkdtempSync(join(tmpdir(), 'qiv-bench-'));
try {
  const port = await openLongHistory(worked, 4000);
  const limit = 100;
  await report('first page of the history', () => readHistory(port, { limit }));
  await report('the same page again', () => readHistory(port, { limit }));
  await report('search for a file name', () => searchHistory(port, { search: 'part-7.st', limit }));
  await report('changes of one file', () => searchHistory(port, { path: 'part-7.step', limit }));
} finally {
  rmSync(worked, { recursive: true, force: true });
}

console.log('\n20000 revisions');
const folder = mkdtempSync(join(tmpdir(), 'qiv-bench-'));
try {
  const port = await openLongHistory(folder, 20_000);
  await report('git log', () => git(folder, 'log', '--format=%H %P %an %s'));
  await report('log', () => port.log());
  await report('log of 100', () => port.log({ limit: 100 }));
} finally {
  rmSync(folder, { recursive: true, force: true });
}
