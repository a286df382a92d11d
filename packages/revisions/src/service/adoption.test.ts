/*
 * Commits three files whole, then marks their kind for Git LFS, and follows the count of large
 * files in the history from three to two to none. One leaves by being changed, the other two by
 * `adoptLargeFiles`.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { canRun, eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { createRepository } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';

const scan = Buffer.alloc(5 * 1024 * 1024, 'scan');
const mesh = Buffer.alloc(5000, 'mesh');

test('large files stay in the history until they change or the person has them moved out', async (context) => {
  context.skip(!canRun('git-lfs'));
  const { folder, git } = createRepository();
  const write = (path: string, content: string | Uint8Array) =>
    writeFileSync(join(folder, path), content);
  // The size of the committed blob tells them apart: a pointer takes some 130 bytes, while the
  // smallest file here has 5000.
  const isPointer = (path: string) => Number(git('cat-file', '-s', `HEAD:${path}`)) < 200;
  write('scan.bin', scan);
  write('other.bin', scan);
  write('mesh.bin', mesh);
  git('add', '.');
  git('commit', '--quiet', '--message=Scanned');
  // Comes in a later commit than the files, so their blobs stay whole although the pattern now
  // matches them.
  write('.gitattributes', '*.bin filter=lfs diff=lfs merge=lfs -text\n');
  git('add', '.gitattributes');
  git('commit', '--quiet', '--message=Kept beside the history from now on');
  const head = git('rev-parse', 'HEAD');

  const revisions = await openHistory(folder);
  await eventually(() => expect(revisions.status.largeFilesInHistory).toBe(3));
  expect(await revisions.save()).toEqual({ status: 'nothingToSave' });
  expect(git('rev-parse', 'HEAD')).toBe(head);
  // Changes one byte of a copy, as `scan` itself is compared at the end.
  write('other.bin', Buffer.from(scan).fill('x', 0, 1)); // as long as before
  await eventually(() => expect(revisions.status.largeFilesInHistory).toBe(2));
  expect([isPointer('other.bin'), isPointer('scan.bin')]).toEqual([true, false]);

  expect(await revisions.adoptLargeFiles()).toMatchObject({ status: 'saved' });
  expect([isPointer('scan.bin'), isPointer('mesh.bin')]).toEqual([true, true]);
  await eventually(() => expect(revisions.status.largeFilesInHistory).toBeUndefined());
  expect(await revisions.save()).toEqual({ status: 'nothingToSave' });
  await revisions.close();
  expect(readFileSync(join(folder, 'scan.bin')).equals(scan)).toBe(true);
  expect(git('status', '--porcelain')).toBe('');
  expect(git('lfs', 'fsck', '--objects')).toContain('OK');
});
