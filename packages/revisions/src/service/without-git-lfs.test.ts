/*
 * Checks against real repositories what becomes of large files when Git is the only program on the
 * PATH. Each test starts from `openShared`, which gives a clone with a colleagues' server as its
 * origin and a second bare repository as its backup. The tests then differ by size: 6 MiB goes
 * everywhere as plain bytes, while 101 MB stays on this computer and is reported.
 */
import {
  appendFileSync,
  existsSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { gitIn, projectFolder, temporaryFolder } from '../fixtures/git-folder.ts';
import { openComputer } from '../fixtures/two-computers.ts';
import { findProgram } from '../git/program.ts';

/** Qiv finds Git and nothing else then. */
async function hideGitLfs(): Promise<void> {
  const programs = temporaryFolder();
  // Git is looked up while the real PATH still holds. Once PATH is replaced, this link is the one
  // entry in it.
  symlinkSync(await findProgram('git'), join(programs, 'git'));
  vi.stubEnv('PATH', programs);
  onTestFinished(() => void vi.unstubAllEnvs());
}

function createServer(): string {
  const folder = temporaryFolder();
  gitIn(folder)('init', '--quiet', '--bare', '--initial-branch=main');
  return folder;
}

/** A clone of a repository that colleagues share, which is also backed up. */
async function openShared() {
  // Comes first, so that the computer opened below starts with the reduced PATH.
  await hideGitLfs();
  const [server, backup] = [createServer(), createServer()];
  const folder = projectFolder();
  const git = gitIn(folder);
  git('clone', '--quiet', server, '.');
  writeFileSync(join(folder, 'plate.scad'), 'cube(1);');
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  git('push', '--quiet');
  const computer = await openComputer(folder);
  await computer.connect(`file://${backup}`);
  return { computer, server, backup };
}

test('without Git LFS, colleagues and the backup get the bytes of a scan', async () => {
  const { computer, server, backup } = await openShared();
  const { folder, git } = computer;
  const scan = Buffer.alloc(6 * 1024 * 1024, 'solid ');
  writeFileSync(join(folder, 'part.stl'), scan);
  await computer.isBackedUp();
  // An empty status means that Git sees the scan as committed and unchanged. The push below is the
  // person's own, since the backup went to another repository.
  expect(git('status', '--porcelain')).toBe('');
  git('push', '--quiet', 'origin', 'main');
  for (const place of [server, backup]) {
    const copy = projectFolder();
    const colleagues = gitIn(copy);
    colleagues('clone', '--quiet', place, '.');
    expect(readFileSync(join(copy, 'part.stl')).equals(scan)).toBe(true);
    expect(colleagues('status', '--porcelain')).toBe('');
  }
});

// The huge file and the small one are written together, so the small one reaches the backup only
// if the huge one doesn't block it.
test('what only Git LFS could send keeps nothing else back, and the window tells of it', async () => {
  const { computer, backup } = await openShared();
  const { folder, revisions } = computer;
  const unsent = { state: 'unsent', files: 1, path: 'huge.stl', totalBytes: 101_000_000 };
  writeFileSync(join(folder, 'huge.stl'), Buffer.alloc(101_000_000, 'solid '));
  writeFileSync(join(folder, 'plate.scad'), 'cube(2);');
  await computer.isBackedUp();
  expect(gitIn(backup)('show', 'main:plate.scad')).toBe('cube(2);');
  await eventually(() => {
    const { state, reason, error } = revisions.status.sync;
    expect({ state, reason }).toEqual({ state: 'queued', reason: 'largeFiles' });
    expect(error).toMatch(/^The new huge\.stl is only on project\. Install Git LFS there/);
    expect(revisions.status.largeFiles).toMatchObject(unsent);
  });
  // What was found about unsent files is held in memory, so after a restart it has to be worked
  // out again from file sizes and the recorded pointers.
  await computer.restart();
  await eventually(() => expect(computer.revisions.status.largeFiles).toMatchObject(unsent));
});

test('a file that outgrows what hosts take leaves the history, and comes back from a branch and an undo', async () => {
  const { computer } = await openShared();
  const { folder, git, revisions } = computer;
  // The branch is made before the scan exists and the saves still go to main, which is why the
  // scan is missing on side later.
  await computer.goTo('side', 'createBranch');
  const scan = join(folder, 'scan.stl');
  // The file has 60,000,000 bytes at the first save and 101,000,000 at the second, which puts the
  // two saves on different sides of the limit.
  for (const megabytes of [60, 41]) {
    appendFileSync(scan, Buffer.alloc(megabytes * 1_000_000, 'solid ')); // as a slow copy
    await revisions.save();
  }
  const whole = readFileSync(scan);
  // In a raw line the fourth field is the new blob's id, whose size is then asked. The log runs
  // from newest to oldest, so the 134 bytes of the pointer come before the 60,000,000 of the first
  // save.
  const sizes = git('log', '--format=', '--raw', '--no-abbrev', '--', 'scan.stl')
    .split('\n')
    .map((line) => Number(git('cat-file', '-s', line.split(' ')[3]!)));
  expect(sizes).toEqual([134, 60_000_000]);
  await computer.goTo('side');
  expect(existsSync(scan)).toBe(false);
  await computer.goTo('main');
  expect(readFileSync(scan).equals(whole)).toBe(true);
  // Takes back the second save, so the file shrinks from 101,000,000 to 60,000,000 bytes.
  await computer.goBack(undefined);
  expect(statSync(scan).size).toBe(60_000_000);
});
