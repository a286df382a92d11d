/*
 * Follows one model through its revisions: built before its values were saved, then matched to the
 * saved ones, then outdated by newer ones.
 */
import type { SourceRevision } from '@zorlen/runtime';
import { expect, test } from 'vitest';
import type { Project } from '../project/project.ts';
import { changeSince, withSavedValues } from './sliced-job.ts';

test('a slow model that was begun before its values were saved is of these values', async () => {
  const record = '.qiv/parameters/ring.js.json';
  const hashes: Record<string, string> = { 'ring.js': 'a', [record]: 'b' };
  // Copies `hashes` at each call, so a later change to it acts like a changed file.
  const files = { hashFiles: async () => ({ ...hashes }) };
  const project = { files: Promise.resolve(files) } as unknown as Project;
  const built: SourceRevision = {
    entry: 'ring.js',
    files: { 'ring.js': 'sha256:a', [record]: 'missing' },
  };

  expect(await changeSince(built, project)).toBe('values');
  // Replaces "missing" by "sha256:b", the hash that the record has now.
  const sources = await withSavedValues(built, project);
  expect(await changeSince(sources, project)).toBeUndefined();
  hashes[record] = 'c';
  expect(await changeSince(sources, project)).toBe('values');
});
