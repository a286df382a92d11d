/*
 * Runs the provider on a real tmpfs mount, so that ENOSPC and EROFS come from the system and not
 * from a mock. Each test mounts its own disk first, and is skipped where that isn't allowed. The
 * steps of the first test build on each other: the disk fills up, is used up to the last byte, and
 * is then emptied again.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { readdir, unlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, type TestContext } from 'vitest';
import { fill, temporaryFolder, textOf } from '../../fixtures/folders.ts';
import { NodeFsProvider } from '../provider.ts';

const MEGABYTE = 1024 * 1024;

/** A file system of two megabytes, on machines that let tests mount one. */
async function smallDisk(context: TestContext): Promise<string> {
  const folder = await temporaryFolder();
  const mounted = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=2m', 'qiv-test', folder]);
  if (mounted.status !== 0) context.skip('mounting is not allowed here');
  // Registered only after the mount succeeded, so a skipped test unmounts nothing.
  onTestFinished(() => void execFileSync('umount', ['--lazy', folder]));
  return folder;
}

test('a full disk costs neither the old file nor the next write', async (context) => {
  const folder = await smallDisk(context);
  await fill(folder, { 'part.kcl': 'old', log: 'first\n' });
  const files = new NodeFsProvider(folder);
  // Three megabytes can't fit on a disk of two, however little else lies there.
  const large = new Uint8Array(3 * MEGABYTE);

  await expect(files.writeFile('part.kcl', large)).rejects.toMatchObject({
    code: 'ENOSPC',
    applicationState: 'known-not-applied',
  });
  await expect(
    files.writeFileStream('new/large.bin', ReadableStream.from([large, large])),
  ).rejects.toMatchObject({ code: 'ENOSPC' });
  const [written, appended] = await files.applyBatch([
    { op: 'write', path: 'part.kcl', data: large },
    { op: 'append', path: 'log', data: large },
  ]);
  expect(written).toMatchObject({ outcome: 'failed', error: { code: 'ENOSPC' } });
  expect(appended).toMatchObject({ outcome: 'uncertain' }); // as much as fitted is in the file

  expect(await textOf(folder, 'part.kcl')).toBe('old');
  // The folder `new`, made for the stream, is gone again, and so is every temporary sibling.
  expect((await readdir(folder)).toSorted()).toEqual(['log', 'part.kcl']);

  // Takes what room is left, past the provider. The next append then can't add a byte to its new
  // file, which is removed again, so the outcome is "failed" and not "uncertain".
  await expect(writeFile(join(folder, 'rest'), large)).rejects.toThrow('ENOSPC');
  const [started] = await files.applyBatch([{ op: 'append', path: 'new.log', data: large }]);
  expect(started).toMatchObject({ outcome: 'failed', error: { code: 'ENOSPC' } });
  expect((await readdir(folder)).toSorted()).toEqual(['log', 'part.kcl', 'rest']);

  for (const name of ['log', 'rest']) await unlink(join(folder, name));
  await files.writeFile('part.kcl', 'new');
  expect(await textOf(folder, 'part.kcl')).toBe('new');
});

test('a read-only disk is read and refuses every change', async (context) => {
  const folder = await smallDisk(context);
  await fill(folder, { 'part.kcl': 'old' });
  execFileSync('mount', ['-o', 'remount,ro', folder]);
  const files = new NodeFsProvider(folder);

  expect(await files.readFile('part.kcl', 'utf8')).toBe('old');
  // Empty data needs no room, so only the read-only mount can refuse it.
  const receipts = await files.applyBatch([
    { op: 'write', path: 'part.kcl', data: new Uint8Array() },
    { op: 'mkdir', path: 'folder', recursive: true },
    { op: 'delete', path: 'part.kcl' },
  ]);
  for (const receipt of receipts) {
    expect(receipt).toMatchObject({ outcome: 'failed', error: { code: 'EROFS' } });
  }
});
