/*
 * Checks how the history deals with large files that Git LFS keeps outside the commits. The first
 * two tests open copies that hold pointers instead of content, ask for the objects, and follow the
 * status until it is undefined, which means that nothing is missing. Fetching must fill the files
 * without a commit, and must not touch what the person wrote meanwhile. The last test takes the
 * other side: a large file committed as a plain blob stays one through undo, rename and restore.
 */
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { canRun } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import type { LargeFilesFacet } from '../channel/status.ts';
import { copyWithoutLargeObjects } from '../fixtures/copies.ts';
import { createRepository } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

async function openProject(folder: string) {
  const revisions = await openHistory(folder);
  // Collects the large files part of each status frame. An undefined entry is a message too: it
  // tells that nothing is missing any more.
  const told: (LargeFilesFacet | undefined)[] = [];
  revisions.frames.subscribe((frame) => {
    if (frame.kind === 'status') told.push(frame.value.largeFiles);
  });
  return { revisions, told };
}

const scan = Buffer.alloc(5 * 1024 * 1024, 'scan');

test('a copy without its large files gets them while it is open, and has nothing to save then', async (context) => {
  // Without git-lfs on the machine the test is skipped, not failed.
  context.skip(!canRun('git-lfs'));
  const { folder, git, remote } = copyWithoutLargeObjects({
    'scan.bin': scan,
    'copy of scan.bin': scan,
    'parts/small.bin': 'small',
    'text.kcl': 'width = 1',
  });
  // The file holds a pointer at first. Without this check the test could pass with nothing to
  // fetch.
  expect(readFileSync(join(folder, 'scan.bin'), 'utf8')).toContain('git-lfs');
  const head = git('rev-parse', 'HEAD');
  const { revisions } = await openProject(folder);
  const contentOf = (path: string) => readFileSync(join(folder, path));
  // Counts paths, not contents: the two equal scans and small.bin make 3, and text.kcl is not
  // among them.
  const elsewhere = { state: 'elsewhere', files: 3, url: remote };
  await expect.poll(() => revisions.status.largeFiles).toMatchObject(elsewhere);
  await revisions.fetchLargeFiles(remote);
  // The files are polled because their content may arrive after the call has returned.
  await expect.poll(() => contentOf('scan.bin').equals(scan)).toBe(true);
  await expect.poll(() => contentOf('copy of scan.bin').equals(scan)).toBe(true);
  await expect.poll(() => contentOf('parts/small.bin').toString()).toBe('small');
  await expect.poll(() => revisions.status.largeFiles).toBeUndefined();
  await revisions.close();
  // Replacing pointers by content is no change for Git, so neither fetching nor closing may add a
  // commit.
  expect(git('rev-parse', 'HEAD')).toBe(head);
  expect(git('status', '--porcelain')).toBe('');
});

test('tells what is missing, tries again when asked to, and leaves alone what the person writes meanwhile', async (context) => {
  context.skip(!canRun('git-lfs'));
  const { folder, git, remote, loseObjects, pushObjects } = copyWithoutLargeObjects({
    'scan.bin': scan,
    'mine.bin': 'theirs',
  });
  // From here on the remote cannot deliver, so the first fetch has to end in the failed state.
  loseObjects();
  const { revisions, told } = await openProject(folder);
  await expect.poll(() => revisions.status.largeFiles?.url).toBe(remote);
  await revisions.fetchLargeFiles(remote);
  const error = 'A large object this checkout holds is on no remote.';
  await expect
    .poll(() => revisions.status.largeFiles)
    .toEqual({ state: 'failed', files: 2, totalBytes: scan.length + 6, arrivedBytes: 0, error });
  await expect.poll(() => told.at(-1)).toEqual(revisions.status.largeFiles);

  // The person's text takes the place of the pointer, so only scan.bin is still missing and the
  // count drops from 2 to 1.
  writeFileSync(join(folder, 'mine.bin'), 'mine');
  await expect.poll(() => revisions.status.largeFiles?.files).toBe(1);
  pushObjects();
  // No address this time: the one given to the first call has to be enough.
  await revisions.fetchLargeFiles();
  await expect.poll(() => revisions.status.largeFiles).toBeUndefined();
  await expect.poll(() => told.at(-1)).toBeUndefined();
  expect(readFileSync(join(folder, 'scan.bin')).equals(scan)).toBe(true);
  expect(readFileSync(join(folder, 'mine.bin'), 'utf8')).toBe('mine');
  await revisions.close();
  expect(git('status', '--porcelain')).toBe('');
  // The last commit has the person's file alone. The arrival of scan.bin is not recorded as a
  // change.
  expect(git('show', '--format=', '--name-only')).toBe('mine.bin');
});

test('a large file that the history has as it is stays so, wherever and whenever it comes back', async (context) => {
  context.skip(!canRun('git-lfs'));
  const { folder, git } = createRepository();
  // The rule covers psd files only, so the commit by hand stores part.stl as a plain blob.
  writeFileSync(join(folder, '.gitattributes'), '*.psd filter=lfs\n');
  const part = Buffer.alloc(5 * 1024 * 1024, 'part');
  writeFileSync(join(folder, 'part.stl'), part);
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  const { save, do: doAsked } = await openWorkedProject(folder);
  const start = git('rev-parse', 'HEAD');
  const isWhole = (path: string) => {
    // The size of the blob tells the two forms apart: a pointer would have a few lines, not 5 MiB.
    expect(git('cat-file', '-s', `HEAD:${path}`)).toBe(`${part.length}`);
    expect(readFileSync(join(folder, path)).equals(part)).toBe(true);
    expect(git('status', '--porcelain')).toBe('');
  };
  rmSync(join(folder, 'part.stl'));
  await save();
  expect(await doAsked({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
  isWhole('part.stl');
  // The new name has the same content as a blob in the history, so it stays a plain blob as well.
  renameSync(join(folder, 'part.stl'), join(folder, 'plate.stl'));
  await save();
  isWhole('plate.stl');
  await doAsked({ type: 'restore', revisionId: start });
  isWhole('part.stl');

  // What no revision has yet goes beside the history, also where the store has it already.
  writeFileSync(join(folder, 'new.stl'), part.fill('new'));
  // Puts the blob into the store without a revision that uses it. Being in the store must not
  // count as being in the history. The fill above changed part itself, so isWhole no longer fits
  // the older files.
  git('hash-object', '-w', 'new.stl');
  await save();
  expect(git('show', 'HEAD:new.stl')).toContain('git-lfs');
});
