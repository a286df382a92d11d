/*
 * Lays out real files and symbolic links in a temporary directory, then makes one read that
 * succeeds and several that differ from it in one respect and must be refused.
 */
import { mkdtempSync, mkdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readConfined } from './confined-read.ts';

test('only whole files of the session itself are read', async () => {
  // The path is resolved first because readConfined compares root with a resolved path; a
  // temporary directory reached through a link would make even the good read fail.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-confined-')));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const root = join(folder, 'own');
  const nameOf = (letter: string) => `${letter.repeat(64)}.vdb`;
  mkdirSync(root);
  writeFileSync(join(root, nameOf('a')), 'field');
  writeFileSync(join(folder, nameOf('b')), 'other');
  symlinkSync(join(folder, nameOf('b')), join(root, nameOf('b')));
  symlinkSync(root, join(folder, 'linked'));
  const { signal } = new AbortController();
  const read = (filename: string, changes: object = {}) =>
    readConfined({ root, filename, size: 5, signal, ...changes });

  expect(Buffer.from(await read(nameOf('a'))).toString()).toBe('field');
  await expect(read(nameOf('A'))).rejects.toThrow('Unconfined compute filename.');
  await expect(read(`../${nameOf('b')}`)).rejects.toThrow('Unconfined compute filename.');
  await expect(read(nameOf('a'), { size: 4 })).rejects.toThrow('file size/type mismatch');
  // The name is well formed and the target also holds 5 bytes, but lstat looks at the link itself,
  // which is no regular file.
  await expect(read(nameOf('b'))).rejects.toThrow('file size/type mismatch');
  const linked = { root: join(folder, 'linked') };
  // Only the folder is a link here, so lstat finds a proper file; realpath then gives a parent
  // ending in own instead of linked.
  await expect(read(nameOf('a'), linked)).rejects.toThrow('Foreign-session compute file.');
  await expect(
    read(nameOf('a'), { signal: AbortSignal.abort(new Error('enough')) }),
  ).rejects.toThrow('enough');
});
