import { setImmediate as nextTurn } from 'node:timers/promises';
import { assertRootedPath, joinRootedPath, matchesGlob } from '@zorlen/core';
import type { FileIndex, FileIndexRow } from '@zorlen/types';
import type { SearchScope } from '../calls.ts';

export type StatTree = FileIndex['statTree'];

/** Long globs take their time, and others wait for answers too. */
const ROWS_OF_A_TURN = 200;

/** The files below a folder that the glob matches, with rooted paths, in the order of the index. */
export async function filesUnder(
  statTree: StatTree,
  { path = '', signal }: SearchScope,
  glob?: string,
): Promise<FileIndexRow[]> {
  const folder = assertRootedPath(path);
  const files: FileIndexRow[] = [];
  for (const [index, row] of (await statTree(folder, signal && { signal })).entries()) {
    if (index % ROWS_OF_A_TURN === 0) await nextTurn();
    signal?.throwIfAborted();
    const rooted = joinRootedPath(folder, row.path);
    const isWanted = row.type === 'file' && (glob === undefined || matchesGlob(rooted, glob));
    if (isWanted) files.push({ ...row, path: rooted });
  }
  return files;
}
