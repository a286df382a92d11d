/*
 * Checks the fallback for a provider without `readdirEntries`, which takes each kind from a stat.
 */
import { expect, test } from 'vitest';
import { readDirectoryEntries } from './directory-entries.ts';

test('lists kinds also where only names can be listed', async () => {
  const provenance = { source: 'project' };
  const provider = {
    readdir: async () => ['lib', 'a.txt'],
    // Answers a folder only for the joined path, so passing the bare name `lib` would make it a
    // file.
    stat: async (path: string) =>
      path === 'src/lib'
        ? { type: 'dir' as const, size: 0, mtimeMs: 0, provenance }
        : { type: 'file' as const, size: 1, mtimeMs: 0 },
  };
  expect(await readDirectoryEntries(provider, 'src')).toEqual([
    { name: 'lib', kind: 'dir', provenance },
    { name: 'a.txt', kind: 'file' },
  ]);
});
