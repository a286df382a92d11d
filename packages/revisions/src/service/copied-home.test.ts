/*
 * Opens a project a second time after its surroundings have changed, as if its folder had been
 * copied to another account or disk. Each test saves and closes the project first, then changes
 * the user name or the file modes, and opens the same folder again.
 */
import { chmodSync, lstatSync, readdirSync } from 'node:fs';
import os from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openWorkedProject } from '../fixtures/worked-project.ts';

// With spy, the real functions stay in place until a test replaces one.
vi.mock('node:os', { spy: true });

test('undoes a change that was made before the home folder went to an account with another name', async () => {
  const old = await openWorkedProject(undefined, { 'notes.md': 'one' });
  old.write('notes.md', 'two');
  await old.save();
  await old.close();

  vi.mocked(os.userInfo).mockReturnValue({ ...os.userInfo(), username: 'wberg' });
  const project = await openWorkedProject(old.folder);
  expect(await project.do({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
  expect(project.read('notes.md')).toBe('one');
});

test('saves nothing anew after a copy that made all files executable', async () => {
  const old = await openWorkedProject(undefined, { 'notes.md': 'one' });
  await old.save();
  await old.close();
  const head = old.git('rev-parse', 'main');
  // The recursive listing includes what is in .git, so its config becomes executable too.
  for (const name of readdirSync(old.folder, { recursive: true, encoding: 'utf8' })) {
    chmodSync(join(old.folder, name), 0o755);
  }

  const project = await openWorkedProject(old.folder);
  expect(await project.save()).toMatchObject({ status: 'nothingToSave' });
  expect(project.git('rev-parse', 'main')).toBe(head);
  expect(project.git('status', '--porcelain')).toBe('');
  project.write('notes.md', 'two');
  await project.save();
  expect(project.git('ls-tree', 'main', 'notes.md')).toMatch(/^100644 /);
  // 0o111 masks the three executable bits, which the loop above had set on this file.
  expect(lstatSync(join(old.folder, '.git/config')).mode & 0o111).toBe(0);
});
