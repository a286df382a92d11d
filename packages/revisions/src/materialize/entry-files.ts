import { parseProjectManifestBytes, projectManifestPath } from '@zorlen/project';
import type { ImmutableRevisionTree, TreeFolder } from '../contract/tree.ts';
import type { FileChange } from './changes.ts';
import { portableKey } from './checks.ts';

/**
 * Tells the manifest and the main model that it names. Its picture needn't wait for all other files. A new one does where
 * something has to make room for it.
 */
export function entryFilesOf(
  from: ImmutableRevisionTree,
  to: ImmutableRevisionTree,
): (change: FileChange) => boolean {
  const bytes = to.get(projectManifestPath);
  const manifest = bytes && parseProjectManifestBytes(bytes);
  const main = manifest?.success ? manifest.data.assets?.main.entryPath : undefined;
  return ({ path, before, after }) =>
    (path === projectManifestPath || path === main) &&
    after !== undefined &&
    (before !== undefined || isFreeIn(from, path));
}

/** Whether no disk would find anything in the way to the path or at it. */
function isFreeIn(tree: ImmutableRevisionTree, path: string): boolean {
  const names = path.split('/');
  for (let folder: TreeFolder | undefined = tree.root; folder && names.length > 0;) {
    const name = names.shift()!;
    const next: TreeFolder | undefined = names.length > 0 ? folder.folders.get(name) : undefined;
    const present = [folder.files, folder.others, folder.folders].flatMap((one) => [...one.keys()]);
    const key = portableKey(name);
    if (!next && present.some((other) => portableKey(other) === key)) return false;
    folder = next;
  }
  return true;
}
