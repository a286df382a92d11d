import { joinRootedPath, mapInLanes } from '@zorlen/core';
import type { FileIndex, FileIndexRow, FileSystemProvider } from '@zorlen/types';
import { ifAny } from '../errors.ts';

const WALKING_LANES = 8;

type ListableFiles = Required<Pick<FileSystemProvider, 'lstat' | 'readdirWithStats'>>;

/**
 * Finds everything below a folder where no index knows it, in the order of the paths. Links to folders are left
 * out: they may lead round in circles.
 */
export async function walkTree(
  files: ListableFiles,
  root: string,
  { admits = () => true, signal }: Parameters<FileIndex['statTree']>[1] = {},
): Promise<FileIndexRow[]> {
  const found: FileIndexRow[] = [];
  for (let folders = ['']; folders.length > 0;) {
    const listings = await mapInLanes(folders, WALKING_LANES, async (folder) => {
      signal?.throwIfAborted();
      // What vanished since it was listed holds nothing.
      const rows = await ifAny(files.readdirWithStats(pathBelow(root, folder)));
      return (rows ?? []).map(({ name, ...row }) => ({
        path: joinRootedPath(folder, name),
        ...row,
      }));
    });
    const rows = listings.flat().filter(({ path, type }) => admits(path, type));
    const isInTree = await mapInLanes(rows, WALKING_LANES, async ({ path, type }) => {
      if (type === 'file') return true;
      const entry = await ifAny(files.lstat(pathBelow(root, path)));
      return entry?.type === 'dir';
    });
    const inTree = rows.filter((_, index) => isInTree[index]);
    found.push(...inTree);
    folders = inTree.filter(({ type }) => type === 'dir').map(({ path }) => path);
  }
  return found.toSorted((first, second) => (first.path < second.path ? -1 : 1));
}

function pathBelow(root: string, path: string): string {
  return path === '' ? root : joinRootedPath(root, path);
}
