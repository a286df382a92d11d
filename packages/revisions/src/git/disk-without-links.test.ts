/*
 * Checks saves and the removal of a lock on a disk that refuses hard links. Each call of `link`
 * fails with EPERM while the other file functions go on working, so what runs here has to manage
 * without links. One test reads from Git's status whether the index kept up with the saves, the
 * other looks at the bytes in the lock file.
 */
import * as fs from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { openProject, treeOf } from '../fixtures/revisions.ts';
import { removeLock } from './left-locks.ts';

// Spies still call the real functions, so files are really written.
vi.mock('node:fs/promises', { spy: true });

beforeEach(() => {
  const refusal = Object.assign(new Error('operation not permitted'), { code: 'EPERM' });
  vi.mocked(fs.link).mockRejectedValue(refusal);
});

test('the person’s next commit takes no save back', async () => {
  const { port, folder, git, save } = openProject();
  await port.initStore({ createSetupFiles: false });
  const write = (path: string, text: string) => fs.writeFile(join(folder, path), text);
  await write('a.scad', '1');
  await save(treeOf({ 'a.scad': '1' }));
  await write('a.scad', '2');
  await write('c.scad', '3');
  await save(treeOf({ 'a.scad': '2', 'c.scad': '3' }));
  expect(git('status', '--porcelain')).toBe('');

  await write('note.md', 'mine');
  git('add', 'note.md');
  const other = join(folder, '.git/index.lock');
  await fs.writeFile(other, '');
  await write('a.scad', '4');
  await save(treeOf({ 'a.scad': '4', 'c.scad': '3' }));
  expect(await fs.readFile(other, 'utf8')).toBe(''); // who has the lock keeps it
  await fs.rm(other);
  // The save has returned while the lock was there, so the index can only catch up afterwards.
  await expect.poll(() => git('status', '--porcelain')).toBe('A  note.md');
});

test('a lock that another Git has just taken is put back as the file into which it writes', async () => {
  const folder = temporaryFolder();
  const lock = join(folder, 'index.lock');
  await using written = await fs.open(lock, 'wx');
  await written.write('DI');
  // Says yes once and no from then on, as when the lock changes hands in between.
  const isMeant = vi.fn(async () => false).mockResolvedValueOnce(true);
  await removeLock(lock, folder, isMeant);
  // The open handle writes on into its own file. Had a copy been put back, the path would still
  // read "DI".
  await written.write('RC');
  expect(await fs.readFile(lock, 'utf8')).toBe('DIRC');
  expect(await fs.readdir(folder)).toEqual(['index.lock']);
});
