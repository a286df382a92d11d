import { mkdir, rmdir } from 'node:fs/promises';
import { assertRootedPath, codeOf, parentPathOf } from '@zorlen/core';
import type { RootFolder } from '../root-folder.ts';

export interface CreatedFolder {
  readonly path: string;
  /** The real folder that it was created in; syncing that one makes it last. */
  readonly within: string;
}

/** Creates what is missing on the way to a folder and the folder itself, the uppermost first. */
export async function ensureFolder(root: RootFolder, path: string): Promise<CreatedFolder[]> {
  const rooted = assertRootedPath(path);
  try {
    using _ = await root.holdFolder(rooted, 'mutate');
    return [];
  } catch (error) {
    if (codeOf(error) !== 'ENOENT' || rooted === '') throw error;
  }
  const above = await ensureFolder(root, parentPathOf(rooted));
  const created = await createFolder(root, rooted).catch((error: unknown) => {
    if (codeOf(error) === 'EEXIST') return undefined; // someone else was faster
    throw error;
  });
  return created ? [...above, created] : above;
}

export function createFolder(root: RootFolder, path: string): Promise<CreatedFolder> {
  return root.change(path, async (entry, folder) => {
    await mkdir(entry);
    return { path, within: folder.realPath };
  });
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
