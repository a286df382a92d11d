/*
 * Checks, with real Git in a project folder, that saving copes when the object store or the
 * attributes change under it. Two tests prune objects that a save could count on; the other two
 * follow whether large files are recorded whole or as LFS pointers while rules come, go or grow
 * long. An empty git status at the end shows that Git finds the files as they were recorded. What
 * needs git-lfs is skipped where it can't run.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { canRun } from '@zorlen/core/testing';
import { expect, test, vi } from 'vitest';
import { openWorkedProject } from '../fixtures/worked-project.ts';
import { maximumHeldFileBytes } from '../capture/holding.ts';
import { readLfsPointer } from '../large-objects/pointer.ts';
import { largeObjectThresholdBytes } from '../large-objects/policy.ts';

/**
 * One byte more than is held in memory, and random, so two scans don't share their content.
 */
const scan = () => randomBytes(maximumHeldFileBytes + 1);

test('a save looks again where the store was cleaned up since the files were read', async () => {
  const project = await openWorkedProject(undefined, { 'a.kcl': '1' });
  const { git, write, save, revisions } = project;
  const { port } = revisions;
  // Bound before the spy takes its place, or the mock would call itself.
  const writeRevision = port.writeRevision.bind(port);
  let tries = 0;
  vi.spyOn(port, 'writeRevision').mockImplementation((revision) => {
    // The log of operations is written, too.
    if (revision.tree.entries().some(({ deferred }) => deferred)) {
      tries += 1;
      // The blobs belong to no commit yet, so prune deletes them just before the first try writes
      // its revision.
      if (tries === 1) git('prune', '--expire=now');
    }
    return writeRevision(revision);
  });
  // More than is held in memory, so the store alone has some of them.
  for (let index = 0; index < 14; index += 1) {
    // One byte below the threshold for large objects. Each file repeats its own number, so the 14
    // don't share a blob.
    write(`scan-${index}.bin`, Buffer.alloc(largeObjectThresholdBytes - 1, `${index} `));
  }
  expect(await save()).toMatchObject({ status: 'saved' });
  // The first try lost its files, and the second had them stored again.
  expect(tries).toBe(2);
  git('fsck', '--full', '--strict');
  expect(git('status', '--porcelain')).toBe('');
});

test('a save reads files again whose revision was taken back and cleaned up', async (context) => {
  context.skip(!canRun('git-lfs'));
  const project = await openWorkedProject(undefined, { 'a.kcl': '1' });
  const { folder, git, write, save } = project;
  write('scan.stl', scan());
  await save();
  const stored = git('rev-parse', 'HEAD:scan.stl');
  git('reset', '--quiet', 'HEAD~1');
  // The reflog still leads to the commit after the reset, and prune would spare its blobs.
  git('reflog', 'expire', '--expire=now', '--all');
  git('prune', '--expire=now');
  expect(() => git('cat-file', '-e', stored)).toThrow('cat-file');
  const attributes = readFileSync(join(folder, '.gitattributes'), 'utf8');
  // The scan on disk is the same as in the first save, but its old blob is gone, so a remembered
  // id would lead nowhere.
  write('.gitattributes', `${attributes}*.stl filter=lfs diff=lfs merge=lfs -text\n`);
  expect(await save()).toMatchObject({ status: 'saved' });
  expect(git('status', '--porcelain')).toBe('');
});

test('attributes decide where the bytes of a file lie, also once it was read', async (context) => {
  context.skip(!canRun('git-lfs'));
  const tracked = '*.stl filter=lfs diff=lfs merge=lfs -text\n';
  const project = await openWorkedProject(undefined, { 'a.kcl': '1' });
  const { folder, git, write, save } = project;
  // Gives undefined where HEAD has the file whole.
  const recorded = (path: string) =>
    readLfsPointer(Buffer.from(`${git('show', `HEAD:${path}`)}\n`));
  const attributes = readFileSync(join(folder, '.gitattributes'), 'utf8');
  const [first, second] = [scan(), scan()];
  write('.gitattributes', attributes + tracked);
  write('first.stl', first);
  await save();
  expect(recorded('first.stl')).toMatchObject({ size: first.length });
  expect(git('status', '--porcelain')).toBe('');

  write('.gitattributes', attributes);
  write('second.stl', second);
  await save();
  // The file itself hasn't changed. Dropping the rule is enough to have it recorded whole, with
  // the blob that its unfiltered bytes give.
  expect(recorded('first.stl')).toBeUndefined();
  expect(git('rev-parse', 'HEAD:first.stl')).toBe(git('hash-object', '--no-filters', 'first.stl'));

  // What the history has itself stays there until it changes.
  write('.gitattributes', attributes + tracked);
  await save();
  expect(recorded('second.stl')).toBeUndefined();

  await project.verb('createBranch', 'side');
  await project.verb('switch', 'side');
  // The two swap contents, so bytes that were stored before turn up under the other path, now as
  // pointers.
  write('first.stl', second);
  write('second.stl', first);
  await save();
  expect(recorded('first.stl')).toMatchObject({ size: second.length });
  await project.verb('switch', 'main');
  expect(readFileSync(join(folder, 'first.stl')).equals(first)).toBe(true);
  await project.verb('mergeBranch', 'side');
  // The merge brings a pointer, but the folder must get the real bytes.
  expect(readFileSync(join(folder, 'first.stl')).equals(second)).toBe(true);
  expect(existsSync(join(folder, 'second.stl'))).toBe(true);
  expect(git('status', '--porcelain')).toBe('');
});

test('rules that are long hold after they were saved, too', async (context) => {
  context.skip(!canRun('git-lfs'));
  const project = await openWorkedProject(undefined, { 'a.kcl': '1' });
  const { folder, git, write, save } = project;
  const lengthen = (path: string, rule: string) => {
    const rules = readFileSync(join(folder, path), 'utf8');
    // The comment line has 23 bytes and is repeated a sixteenth of the limit times, which makes
    // about 1.4 times the limit. The rule comes last, so reading just the beginning would miss it.
    write(path, `${rules}${'# Scans of the bracket\n'.repeat(maximumHeldFileBytes / 16)}${rule}\n`);
  };
  lengthen('.gitattributes', '*.stl filter=lfs diff=lfs merge=lfs -text');
  lengthen('.gitignore', '*.log');
  await save();
  write('first.stl', scan());
  await save();
  expect(Number(git('cat-file', '-s', 'HEAD:first.stl'))).toBeLessThan(200); // a pointer
  await project.verb('createBranch', 'side');
  await project.verb('switch', 'side');
  write('a.log', 'left out');
  rmSync(join(folder, '.gitignore'));
  await save();
  expect(await project.verb('switch', 'main')).toMatchObject({ type: 'toast.branch' });
  // The rule at the end of main's long .gitignore covers a.log again, and the switch must leave
  // the file in the folder.
  expect(project.read('a.log')).toBe('left out');
  expect(git('status', '--porcelain')).toBe('');
});
