import { keptLastOf } from '@zorlen/core';
import { changesBetween, type TreeChange } from '../objects/tree-changes.ts';
import type { TreeObjectNode } from '../objects/tree-ids.ts';
import type { GitStore } from './store.ts';

/** A revision and the one before. They share all that they have in common. */
const keptTrees = 2;

const treesOf = keptLastOf<GitStore, string, TreeObjectNode>(keptTrees);

/** Keeps what a revision consists of until others have followed. */
export function rememberTree(store: GitStore, revisionId: string, tree: TreeObjectNode): void {
  treesOf(store).set(revisionId, tree);
}

export function writtenTree(store: GitStore, revisionId: string): TreeObjectNode | undefined {
  return treesOf(store).get(revisionId);
}

/** What a save changes is known without Git. Returns nothing for revisions that weren't written just now. */
export function writtenChanges(
  store: GitStore,
  from: string,
  to: string | TreeObjectNode,
): TreeChange[] | undefined {
  const before = writtenTree(store, from);
  const after = typeof to === 'string' ? writtenTree(store, to) : to;
  return before && after && changesBetween(before, after);
}
