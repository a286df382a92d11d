import type { TreeObjectNode } from '../objects/tree-ids.ts';
import type { GitStore } from './store.ts';
import { readFolders } from './stored-folders.ts';

/**
 * The ids that a tree shares with one in the store. What lies below them is there too, so after a start or a switch nobody has to
 * ask Git for each file of a project. Only folders that differ are read.
 */
export async function sharedObjects(
  store: GitStore,
  tree: TreeObjectNode,
  storedTree: string,
): Promise<Set<string>> {
  if (tree.oid === storedTree) return new Set([storedTree]);
  const shared = new Set<string>();
  let pairs = [{ folder: tree, stored: storedTree }];
  while (pairs.length > 0) {
    const read = await readFolders(
      store,
      pairs.map(({ stored }) => stored),
    );
    const below: typeof pairs = [];
    for (const { folder, stored } of pairs) {
      const before = read(stored);
      for (const entry of folder.entries) {
        const known = before.get(entry.name);
        if (known?.oid === entry.oid) shared.add(entry.oid);
        else if (entry.type === 'tree' && known?.mode === '40000') {
          below.push({ folder: entry.tree, stored: known.oid });
        }
      }
    }
    pairs = below;
  }
  return shared;
}
