import { mkdir, rmdir } from 'node:fs/promises';
import { assertRootedPath, codeOf, parentPathOf } from '@zorlen/core';
import type { RootFolder } from '../root-folder.ts';
import { sweepTemporarySiblings } from './siblings.ts';

export interface CreatedFolder {
  readonly path: string;
  /** The real folder that it was created in; syncing that one makes it last. */
  readonly within: string;
}

/**
 * Creates what is missing on the way to a folder and the folder itself, the uppermost first. The list tells also
 * after a failure what was created until then.
 */
export async function ensureFolder(
  root: RootFolder,
  path: string,
  created: CreatedFolder[] = [],
): Promise<readonly CreatedFolder[]> {
  const rooted = assertRootedPath(path);
  try {
    using _ = await root.holdFolder(rooted, 'mutate');
    return created;
  } catch (error) {
    if (codeOf(error) !== 'ENOENT' || rooted === '') throw error;
  }
  await ensureFolder(root, parentPathOf(rooted), created);
  try {
    created.push(await createFolder(root, rooted));
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error; // otherwise someone else was faster
  }
  return created;
}

export function createFolder(root: RootFolder, path: string): Promise<CreatedFolder> {
  return root.change(path, async (entry, folder) => {
    await mkdir(entry);
    return { path, within: folder.realPath };
  });
}

/** Removes a folder that listings show as empty: what a crashed writer has left there goes along. */
export async function removeFolder(folder: string): Promise<void> {
  try {
    await rmdir(folder);
  } catch (error) {
    if (codeOf(error) !== 'ENOTEMPTY') throw error;
    await sweepTemporarySiblings(folder);
    await rmdir(folder);
  }
}

/** Takes back folders that turned out to be for nothing. Whoever has put something into one keeps it. */
export async function removeEmptyFolders(
  root: RootFolder,
  folders: readonly CreatedFolder[],
): Promise<void> {
  for (const { path } of folders.toReversed()) {
    await root.change(path, (entry) => rmdir(entry)).catch(() => undefined);
  }
}
