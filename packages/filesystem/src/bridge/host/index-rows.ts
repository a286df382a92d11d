import { setImmediate as nextTurn } from 'node:timers/promises';
import { assertRootedPath, joinRootedPath, matchesGlob } from '@zorlen/core';
import type { FileIndexRow } from '@zorlen/types';
import type { TreeEntry, WalkOptions } from '../../derived/walk-tree.ts';
import type { SearchScope } from '../calls.ts';

/** What an index tells of a file; a mere listing of names tells less. */
export type ListedFile = TreeEntry & Partial<FileIndexRow>;

export type ListTree = (folder: string, options?: WalkOptions) => Promise<readonly ListedFile[]>;

/** Long globs take their time, and others wait for answers too. */
const ROWS_OF_A_TURN = 200;

/** The files below a folder that the glob matches, with rooted paths, in the order of the index. */
export async function filesUnder(
  listTree: ListTree,
  { path = '', signal }: SearchScope,
  glob?: string,
): Promise<ListedFile[]> {
  const folder = assertRootedPath(path);
  const files: ListedFile[] = [];
  for (const [index, row] of (await listTree(folder, signal && { signal })).entries()) {
    if (index % ROWS_OF_A_TURN === 0) await nextTurn();
    signal?.throwIfAborted();
    const rooted = joinRootedPath(folder, row.path);
    const isWanted = row.type === 'file' && (glob === undefined || matchesGlob(rooted, glob));
    if (isWanted) files.push({ ...row, path: rooted });
  }
  return files;
}
