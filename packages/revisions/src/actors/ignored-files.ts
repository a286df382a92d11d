// Files that one revision has and the rules of another leave out. On the disk there is one file for both, so it stays.

import { parentPathOf } from '@zorlen/core';
import { projectIdentityPath } from '@zorlen/project';
import { isIgnoreRules } from '../capture/ignored-paths.ts';
import { RevisionPortError } from '../contract/errors.ts';
import type { ObjectFormat, RevisionPort } from '../contract/port.ts';
import {
  isFile,
  isKept,
  type ImmutableRevisionTree,
  type RevisionFile,
  type TreeItem,
} from '../contract/tree.ts';
import { foreignFilters } from '../large-objects/foreign-filters.ts';
import { attributesIn } from '../large-objects/policy.ts';
import { itemAt, type CheckoutFolder } from '../materialize/materialize.ts';
import { isSameItem } from '../merge/compare.ts';
import { blobOid } from '../objects/blob-ids.ts';
import type { Captures } from '../saving/captures.ts';
import type { SavedCheckout } from './tree-writes.ts';

type Changes = ReadonlyMap<string, TreeItem | undefined>;

export interface IgnoredFilesOptions {
  readonly port: Pick<RevisionPort, 'attributesBeside' | 'describe' | 'ignoredWith'>;
  readonly captures: Pick<Captures, 'isFiltered' | 'isIgnored'>;
  readonly folder: CheckoutFolder;
  readonly saved: SavedCheckout;
  readonly target: ImmutableRevisionTree;
  /** Somebody may have taken files out of the history elsewhere, who still has them. */
  readonly isMerge: boolean;
  readonly isOtherProject: boolean;
  readonly brought: BroughtFiles;
}

/** By their checkouts, files that came into the folder with other ignore rules, with Git's ids of their contents. */
export type BroughtFiles = Map<string, Map<string, string>>;

/** The changes that need nothing done on the disk. Fails where an ignored file would be replaced by another. */
export async function ignoredAmong(
  changes: Changes,
  { port, captures, folder, saved, target, isMerge, isOtherProject, brought }: IgnoredFilesOptions,
): Promise<Changes> {
  const settled = new Map<string, TreeItem | undefined>();
  const { ignoreCase = false, objectFormat } = await port.describe();
  const isFiltered = foreignFilters(
    attributesIn(target),
    await port.attributesBeside(),
    ignoreCase,
  );
  for (const [path, item] of changes) {
    if (path === projectIdentityPath) {
      // The folder keeps its id until a revision brings another one. Where the history has none, it stays out of it.
      const present = item && !saved.tree.item(path) && (await folder.files.exists(path));
      if (present) settled.set(path, await itemAt(folder, path, [item]));
      else if (!item && !isOtherProject) settled.set(path, undefined);
      continue;
    }
    if (captures.isFiltered(saved.place.id, path) || isFiltered?.(path)) {
      settled.set(path, item); // the person's own Git puts it there
      continue;
    }
    const isNew = item && item.mode !== '160000' && !saved.tree.item(path); // a submodule's folder stays as it is
    if (!isNew || !captures.isIgnored(saved.place.id, path)) continue;
    if (!(await folder.files.exists(path))) continue;
    if (!isSameItem(await itemAt(folder, path, [item]), item)) throw ignoredHere(path);
    settled.set(path, item);
  }
  const hasOtherRules = [...changes.keys()].some(isIgnoreRules);
  if (!hasOtherRules && !isMerge) return settled;

  const isLeft = (path: string) => {
    const before = saved.tree.item(path);
    return before !== undefined && !isKept(before) && isFreeIn(target, path);
  };
  const rules = Array.from(target.entries()).filter(({ path }) => isIgnoreRules(path));
  const ignoreFiles = new Map(rules.map(({ path, content }) => [path, content]));
  const removed = [...changes.keys()].filter(isLeft);
  const broughtHere = brought.getOrInsertComputed(saved.place.id, () => new Map());
  const isAsBrought = (path: string) => {
    const item = saved.tree.item(path);
    return isFile(item) && oidOf(item, objectFormat) === broughtHere.get(path);
  };
  for (const path of removed.length > 0 ? await port.ignoredWith(ignoreFiles, removed) : []) {
    // What lay here before may be the only copy. The history has all others.
    if (isMerge || !isAsBrought(path)) settled.set(path, undefined);
  }
  if (isMerge) return settled;
  for (const [path, item] of changes) {
    const isComing = isFile(item) && !saved.tree.item(path) && !settled.has(path);
    if (isComing) broughtHere.set(path, oidOf(item, objectFormat));
    else if (!item) broughtHere.delete(path);
  }
  return settled;
}

function oidOf({ content, deferred }: RevisionFile, format: ObjectFormat): string {
  return deferred?.oid ?? blobOid(content, format);
}

/** Whether the tree has nothing that a file at the path would be in the way of. */
function isFreeIn(tree: ImmutableRevisionTree, path: string): boolean {
  if (!tree.entries(path).next().done || !tree.others(path).next().done) return false;
  for (let folder = parentPathOf(path); folder !== ''; folder = parentPathOf(folder)) {
    if (tree.item(folder)) return false;
  }
  return true;
}

function ignoredHere(path: string): RevisionPortError {
  const message = `${path} is left out of the history here, and would be replaced. Move it away first.`;
  return new RevisionPortError('CHECKOUT_CONFLICT', message);
}
