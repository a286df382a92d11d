/*
 * Walks a tree level by level: the folders found in one round are listed in the next, until a
 * round finds none. Paths in the rows are relative to `root`, which is itself not among them.
 */
import { joinRootedPath, mapInLanes } from '@zorlen/core';
import type { FileIndex, FileIndexRow, FileSystemProvider, NamedFileStat } from '@zorlen/types';
import { isNotFoundError } from '../errors.ts';

const WALKING_LANES = 8;

type ListableFiles = Required<Pick<FileSystemProvider, 'lstat' | 'readdirWithStats'>>;

/** Finds everything below a folder where no index knows it, in the order of the paths. Links aren't followed. */
export async function walkTree(
  files: ListableFiles,
  root: string,
  { admits = () => true, signal }: Parameters<FileIndex['statTree']>[1] = {},
): Promise<FileIndexRow[]> {
  const found: FileIndexRow[] = [];
  for (let folders = ['']; folders.length > 0;) {
    const listings = await mapInLanes(folders, WALKING_LANES, async (folder) => {
      signal?.throwIfAborted();
      const rows = await listFolder(files, folder === '' ? root : joinRootedPath(root, folder));
      return rows.map(({ name, ...row }) => ({ path: joinRootedPath(folder, name), ...row }));
    });
    // A folder that `admits` turns down is left out and never entered, so nothing below it is
    // asked about.
    const rows = listings.flat().filter(({ path, type }) => admits(path, type));
    found.push(...rows);
    folders = rows.filter(({ type }) => type === 'dir').map(({ path }) => path);
  }
  return found.toSorted((first, second) => (first.path < second.path ? -1 : 1));
}

/** What vanished since it was listed holds nothing. */
async function listFolder(files: ListableFiles, folder: string): Promise<NamedFileStat[]> {
  try {
    // Asks again, since a folder may have become a file or a link after it was listed; that yields
    // no rows.
    const { type } = await files.lstat(folder);
    return type === 'dir' ? await files.readdirWithStats(folder) : [];
  } catch (error) {
    if (isNotFoundError(error)) return [];
    throw error;
  }
}
