// What large files and many files cost: time, and memory beyond that of a project without any.
// Arguments: gigabytes of the one large file, and how many files of 20 MB. Start this file with "0 0" for the transfers alone.
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  closeSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { createProjectOpener } from './fixtures/open-projects.ts';

/**
 * A default applies only to an argument that is left out, so "0" stays 0 and skips its part below.
 */
const [gigabytes = 4, scans = 500] = process.argv.slice(2).map(Number);
const home = mkdtempSync(join(tmpdir(), 'qiv-bench-large-'));
const { open, close } = createProjectOpener(home);

/**
 * Prints how long the work took and how far the resident memory of this process rose above its
 * level at the start. Memory of child processes isn't included. The samples are taken by a timer,
 * which can't fire during synchronous work, so for that only the time tells something. Work that
 * fails prints no line.
 */
async function report(name: string, run: () => Promise<unknown>): Promise<void> {
  const rest = process.memoryUsage().rss;
  let most = rest;
  const sampling = setInterval(() => (most = Math.max(most, process.memoryUsage().rss)), 20);
  const since = performance.now();
  await run();
  clearInterval(sampling);
  const seconds = ((performance.now() - since) / 1000).toFixed(1);
  console.log(`${name}: ${seconds} s, ${Math.round((most - rest) / 2 ** 20)} MB more than at rest`);
}

/**
 * Random bytes hardly compress, so the sizes stay honest. One buffer serves for all files, which
 * keeps the memory of the writing itself flat.
 */
const piece = randomBytes(20 * 1000 * 1000);

function writeLarge(path: string, bytes: number): void {
  const file = openSync(path, 'w');
  for (let left = bytes; left > 0; left -= piece.length) {
    // New bytes at the start make each piece, and so each file, differ from the others; equal
    // content could otherwise be stored just once. The last piece may be shorter: 5 MB is a single
    // write of a quarter of the buffer.
    piece.writeDoubleLE(Math.random());
    writeSync(file, piece.subarray(0, left));
  }
  closeSync(file);
}

function newFolder(name: string): string {
  const folder = join(home, name);
  mkdirSync(folder);
  writeFileSync(join(folder, 'part.kcl'), 'width = 1');
  return folder;
}

/**
 * Measures a save of large files, then their return from the history. The files are written only
 * after the project is open and its head is noted, so that "before" is a revision without them.
 */
async function saveAndReturn(name: string, write: (folder: string) => void): Promise<void> {
  const folder = newFolder(name.replaceAll(' ', '-'));
  const revisions = await open(folder);
  const before = revisions.status.headRevisionId!;
  write(folder);
  await report(`${name}: saved`, async () => {
    const answer = await revisions.save();
    if (answer.status !== 'saved') throw new Error(JSON.stringify(answer));
  });
  const after = revisions.status.headRevisionId!;
  const restore = async (target: string) => {
    const done = Promise.withResolvers<void>();
    // "send" gives no result here; the outcome arrives as a frame. Subscribing first means that a
    // quick answer isn't missed, and the subscription ends on success and failure alike.
    const end = revisions.frames.subscribe((frame) => {
      if (frame.kind === 'event' && frame.value.type === 'toast.restored') done.resolve();
      if (frame.kind === 'event' && frame.value.type === 'toast.error') {
        done.reject(new Error(String(frame.value['message'])));
      }
    });
    revisions.send({ type: 'restore', event: { type: 'restore', target } });
    await done.promise.finally(end);
  };
  // This step isn't measured. It takes the large files out of the folder, so that the next one has
  // to put them back.
  await restore(before);
  await report(`${name}: back from the history`, () => restore(after));
  await revisions.close();
  rmSync(folder, { recursive: true });
}

/** Two copies of a project whose large files lie at a remote alone: one for Git, one for us. */
function copiesWithoutLargeFiles(count: number): { remote: string; copies: [string, string] } {
  const [remote, original, ...copies] = ['remote.git', 'original', 'theirs', 'ours'].map((name) =>
    join(home, name),
  ) as [string, string, string, string];
  // The identity is given with each call, so commits don't depend on the user's settings. The
  // variable makes Git LFS leave pointers in the clones instead of loading the content.
  const git = (cwd: string, ...args: readonly string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], {
      cwd,
      env: { ...process.env, GIT_LFS_SKIP_SMUDGE: '1' },
      stdio: 'ignore',
    });
  git(home, 'init', '--bare', '--initial-branch=main', remote);
  git(home, 'clone', `file://${remote}`, original);
  git(original, 'lfs', 'install', '--local');
  // Tracking has to come before "add", or the files would be committed as ordinary content.
  git(original, 'lfs', 'track', '*.bin');
  for (let index = 0; index < count; index += 1) {
    writeLarge(join(original, `scan-${index}.bin`), 5e6);
  }
  git(original, 'add', '--all');
  git(original, 'commit', '--message=Scanned');
  git(original, 'push', 'origin', 'HEAD:main');
  for (const copy of copies) git(home, 'clone', `file://${remote}`, copy);
  return { remote: `file://${remote}`, copies };
}

try {
  const { remote, copies } = copiesWithoutLargeFiles(16);
  await report('git lfs fetch of 16 files of 5 MB', async () =>
    execFileSync('git', ['lfs', 'fetch'], { cwd: copies[0], stdio: 'ignore' }),
  );
  const copy = await open(copies[1]);
  // Retries until the state is the wanted one; undefined stands for a project that reports no
  // large files to wait for.
  const untilFilling = (state: string | undefined) =>
    eventually(() => {
      if (copy.status.largeFiles?.state !== state) throw new Error('Not yet.');
    });
  // Waiting here keeps the opening of the project out of the measured time.
  await untilFilling('elsewhere');
  await report('the same, and put into the files', async () => {
    await copy.fetchLargeFiles(remote);
    await untilFilling(undefined);
  });
  await copy.close();

  if (gigabytes > 0) {
    await saveAndReturn(`${gigabytes} GB in one file`, (folder) =>
      writeLarge(join(folder, 'scan.bin'), gigabytes * 1e9),
    );
  }
  if (scans > 0) {
    await saveAndReturn(`${scans} files of 20 MB`, (folder) => {
      for (let index = 0; index < scans; index += 1) {
        writeLarge(join(folder, `scan-${index}.bin`), piece.length);
      }
    });
  }

  const many = newFolder('many');
  // Spreads the files over 200 folders with 100 in each: 0, 200 and 400 all go to "part-0".
  for (let index = 0; index < 20_000; index += 1) {
    const folder = join(many, `part-${index % 200}`);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, `${index}.kcl`), `width = ${index}`);
  }
  await new Promise((resolve) => {
    setTimeout(resolve, 2500); // files that were written just now are read again
  });
  // A first opening that isn't measured, so that the figure below is for a project that was opened
  // before.
  await (await open(many)).close();
  const openMany = async () => {
    const revisions = await open(many);
    // The project may still be comparing its files when "open" resolves, so the measurement lasts
    // until the status is "clean".
    await eventually(() => {
      if (revisions.live?.status !== 'clean') throw new Error('Still being looked through.');
    });
    return revisions;
  };
  await report('20,000 unchanged files opened', async () => (await openMany()).close());
  await report('git status of them', async () => execFileSync('git', ['status'], { cwd: many }));
} finally {
  // Runs after a failure too. The projects are closed before the folder that they lie in is
  // removed.
  await close();
  rmSync(home, { recursive: true, force: true });
}
