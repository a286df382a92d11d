/*
 * Takes one checkout's notes through a failing read, a good one and a change on the disk, to show
 * that only the good result is remembered.
 */
import { mkdirSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { createCheckoutNotes } from './notes.ts';

test('notes that can’t be read for a moment fail one capture, and not all until the next start', async () => {
  const folder = temporaryFolder();
  const path = join(folder, 'live.json');
  // A folder in the file's place makes the read fail instead of finding no notes.
  mkdirSync(path);
  const notes = createCheckoutNotes(
    (id) => join(folder, `${id}.json`),
    (json) => json,
  )('live');
  await expect(notes.read()).rejects.toThrow();
  rmdirSync(path);
  writeFileSync(path, '["a.stl"]');
  expect(await notes.read()).toEqual(['a.stl']);
  writeFileSync(path, '[]');
  expect(await notes.read(), 'without the disk').toEqual(['a.stl']);
});
