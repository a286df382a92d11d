import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { rememberCommonDirectories, removeForeignDirectories } from './common-directories.ts';

test('a checkout that Git was just making is left whole, and led nowhere else', async () => {
  const repository = mkdtempSync(join(tmpdir(), 'qiv-common-'));
  onTestFinished(() => rmSync(repository, { recursive: true }));
  const checkout = join(repository, 'worktrees/new');
  mkdirSync(checkout, { recursive: true });
  const known = await rememberCommonDirectories([repository]);
  const isLeft = async (folder: string, text: string) => {
    const path = join(folder, 'commondir');
    writeFileSync(path, text);
    await removeForeignDirectories(known);
    return existsSync(path);
  };
  expect(await isLeft(checkout, '../..\n')).toBe(true);
  expect(await isLeft(checkout, '/tmp/other\n')).toBe(false);
  expect(await isLeft(repository, '../..\n')).toBe(false);
});
