/*
 * Checks that makeRoomFor creates the folders above a file, also for calls that run at once, but
 * doesn't bring back a project folder that was renamed.
 */
import { existsSync, mkdirSync, mkdtempSync, renameSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { makeRoomFor } from './location.ts';

test('room for a file is made in the project, and never for a project that was moved away', async () => {
  const parent = mkdtempSync(join(tmpdir(), 'moved-'));
  const project = join(parent, 'project');
  mkdirSync(project);
  // The first two share .qiv/chats, so either call may find it already made; "notes" needs no new
  // folder.
  const paths = ['.qiv/chats/a/log', '.qiv/chats/b/log', 'notes'];
  const targets = await Promise.all(paths.map((path) => makeRoomFor(project, path)));
  expect(targets).toEqual(paths.map((path) => join(project, path)));
  expect(targets.map((target) => existsSync(dirname(target)))).toEqual([true, true, true]);

  renameSync(project, join(parent, 'moved'));
  await expect(makeRoomFor(project, '.qiv/chats/a/log')).rejects.toThrow(/isn’t there/);
  expect(existsSync(project)).toBe(false);
});
