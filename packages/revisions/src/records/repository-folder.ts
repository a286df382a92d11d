import { mkdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { codeOf } from '@zorlen/core';

/**
 * Makes a folder within a repository, but never the repository: a project that was moved away while it was open would come
 * back as an empty folder, in the way of the real one.
 */
export async function makeRepositoryFolder(folder: string): Promise<void> {
  try {
    await mkdir(folder);
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return;
    if (codeOf(error) !== 'ENOENT' || basename(folder) === '.git') throw error;
    await makeRepositoryFolder(dirname(folder));
    await mkdir(folder).catch((again: unknown) => {
      if (codeOf(again) !== 'EEXIST') throw again;
    });
  }
}
