import { join } from 'node:path';
import { assertRootedPath, fileNameOf, parentPathOf } from '@zorlen/core';
import type { SmallFilesSearch, SoughtText } from '@zorlen/types';
import { descriptorsAreReachable } from '../descriptors.ts';
import type { RootFolder } from '../root-folder.ts';
import { readers, type FilesInFolder } from './reader-threads.ts';

/** Leaves out whatever is no small file, and what only a link leads to. */
export function readSmallFilesInside(
  root: RootFolder,
  paths: readonly string[],
): Promise<Map<string, Uint8Array>> {
  return askOfFiles(root, paths, (folders) => readers.ask('read', folders));
}

/** The SHA-256 of the same files that can be read in one go. */
export function digestSmallFilesInside(
  root: RootFolder,
  paths: readonly string[],
): Promise<Map<string, string>> {
  return askOfFiles(root, paths, (folders) => readers.ask('digest', folders));
}

async function askOfFiles<Answer>(
  root: RootFolder,
  paths: readonly string[],
  ask: (folders: readonly FilesInFolder[]) => Promise<(Answer | undefined)[] | undefined>,
): Promise<Map<string, Answer>> {
  const found = new Map<string, Answer>();
  if (!descriptorsAreReachable) return found; // only a held folder tells where it lies
  const { folders, inOrder } = byFolder(root, paths);
  const answers = (await ask(folders)) ?? [];
  for (const [index, path] of inOrder.entries()) {
    const answer = answers[index];
    if (answer !== undefined) found.set(path, answer);
  }
  return found;
}

/** Looks for a text in the same files that can be read in one go. */
export async function searchSmallFilesInside(
  root: RootFolder,
  paths: readonly string[],
  text: SoughtText,
): Promise<SmallFilesSearch> {
  const { folders, inOrder } = byFolder(root, paths);
  const result = descriptorsAreReachable && (await readers.ask('search', folders, text));
  if (!result) return { found: new Map(), left: paths, texts: 0, binaries: 0, bytes: 0 };
  return {
    ...result.others,
    found: new Map(result.found.map(([index, bytes]) => [inOrder[index]!, bytes])),
    left: result.left.map((index) => inOrder[index]!),
  };
}

interface GroupedPaths {
  readonly folders: readonly FilesInFolder[];
  /** The paths in the order of the folders' files. */
  readonly inOrder: readonly string[];
}

/**
 * Names the folders by the places where they lie unless a link leads there: the files in them are those that the paths
 * name, and nothing else has to be asked of the policy.
 */
function byFolder(root: RootFolder, paths: readonly string[]): GroupedPaths {
  const groups = Map.groupBy(paths, (path) => parentPathOf(assertRootedPath(path)));
  return {
    folders: Array.from(groups, ([folder, files]) => ({
      folder: join(root.realBase, folder),
      names: files.map((path) => fileNameOf(assertRootedPath(path))),
    })),
    inOrder: Array.from(groups.values()).flat(),
  };
}
