/*
 * Checks on a real disk that makeRepositoryFolder creates missing folders below .git, but neither
 * .git nor the project around it.
 */
import { existsSync, mkdirSync, mkdtempSync, renameSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeRepositoryFolder } from './repository-folder.ts';

test('a project that was moved away while it was open does not come back empty', async () => {
  const parent = mkdtempSync(join(tmpdir(), 'moved-'));
  const project = join(parent, 'project');
  const records = join(project, '.git', 'qiv', 'ignored');
  mkdirSync(join(project, '.git'), { recursive: true });
  // All three calls climb to the missing parent and race; whoever finds a folder already made gets
  // EEXIST and takes it as success.
  await Promise.all([1, 2, 3].map(() => makeRepositoryFolder(records)));
  expect(existsSync(records)).toBe(true);

  renameSync(project, join(parent, 'moved'));
  await expect(makeRepositoryFolder(records)).rejects.toMatchObject({ code: 'ENOENT' });
  expect(existsSync(project)).toBe(false);
  // Even with the project folder back, the climb ends at .git.
  mkdirSync(project);
  await expect(makeRepositoryFolder(records)).rejects.toMatchObject({ code: 'ENOENT' });
});
