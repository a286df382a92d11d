import { isUnnameable, type KeptEntry } from '../contract/tree.ts';
import type { GitStore } from './store.ts';
import { readFolders, type StoredFolder } from './stored-folders.ts';
import type { WholeTreeListing } from './trees.ts';
import { sortEntry } from './sort-entry.ts';

/** Trees with nothing but files, by their ids. Most are, and stay the same from one revision to the next. */
const plainTrees = new WeakMap<GitStore, Set<string>>();
const mostPlainTrees = 100_000;

/** The links, submodules and the like of a whole tree. */
export async function othersInTree(
  store: GitStore,
  treeId: string,
): Promise<Pick<WholeTreeListing, 'links' | 'kept'>> {
  const plain = plainTrees.getOrInsertComputed(store, () => new Set<string>());
  if (plain.size > mostPlainTrees) plain.clear();
  const links = new Map<string, string>();
  const kept = new Map<string, KeptEntry>();
  const looked = new Map<string, StoredFolder>();
  const withOthers = new Set<string>();
  let folders = plain.has(treeId) ? [] : [{ prefix: '', id: treeId }];
  while (folders.length > 0) {
    const read = await readFolders(
      store,
      folders.map(({ id }) => id),
    );
    const below: typeof folders = [];
    for (const { prefix, id } of folders) {
      const folder = read(id);
      looked.delete(id); // it goes behind all that have it
      looked.set(id, folder);
      for (const [name, { mode, oid }] of folder) {
        const path = prefix + name;
        if (mode === '40000') {
          if (!plain.has(oid) || isUnnameable(path)) below.push({ prefix: `${path}/`, id: oid });
          continue;
        }
        if (!sortEntry(path, { mode, oid }, { links, kept })) withOthers.add(id);
      }
    }
    folders = below;
  }
  for (const [id, folder] of [...looked].toReversed()) {
    const isPlain = folder
      .entries()
      .every(
        ([name, { mode, oid }]) => mode !== '40000' || (plain.has(oid) && !isUnnameable(name)),
      );
    if (isPlain && !withOthers.has(id)) plain.add(id);
  }
  return { links, kept };
}
