import type { TreeObjectNode } from '../objects/tree-ids.ts';
import { readCommit } from './commits.ts';
import type { GitStore } from './store.ts';
import { readFolders } from './stored-folders.ts';
import { writtenTree } from './written-trees.ts';

interface Pair {
  readonly folder: TreeObjectNode;
  readonly stored: string;
  /** Known where the revision was written a moment ago. Then nothing is read. */
  readonly written: TreeObjectNode | undefined;
}

/**
 * The ids that a tree shares with a revision in the store. What lies below them is there too, so nobody has to ask Git for each
 * file of a project. Only folders that differ are read.
 */
export async function sharedObjects(
  store: GitStore,
  tree: TreeObjectNode,
  revisionId: string | undefined,
): Promise<Set<string>> {
  const shared = new Set<string>();
  const revision = revisionId === undefined ? undefined : await readCommit(store, revisionId);
  if (!revision) return shared;
  if (revision.tree === tree.oid) return shared.add(tree.oid);
  let pairs: Pair[] = [
    { folder: tree, stored: revision.tree, written: writtenTree(store, revisionId!) },
  ];
  while (pairs.length > 0) {
    const read = await readFolders(
      store,
      pairs.map(({ stored, written }) => (written ? undefined : stored)),
    );
    const below: Pair[] = [];
    for (const { folder, stored, written } of pairs) {
      const entries = written && new Map(written.entries.map((entry) => [entry.name, entry]));
      const before = entries ?? read(stored);
      for (const entry of folder.entries) {
        const known = before.get(entry.name);
        if (known?.oid === entry.oid) shared.add(entry.oid);
        else if (entry.type === 'tree' && known?.mode === '40000') {
          const same = entries?.get(entry.name);
          const writtenBelow = same?.type === 'tree' ? same.tree : undefined;
          below.push({ folder: entry.tree, stored: known.oid, written: writtenBelow });
        }
      }
    }
    pairs = below;
  }
  return shared;
}
