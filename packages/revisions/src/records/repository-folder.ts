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
    const parent = dirname(folder);
    const isTop = basename(parent) === '.git' || parent === folder; // a drive of Windows may be gone, too
    if (codeOf(error) !== 'ENOENT' || isTop) throw error;
    await makeRepositoryFolder(parent);
    await makeRepositoryFolder(folder);
  }
}
