import { isUnnameable, type KeptEntry } from '../contract/tree.ts';
import type { TreeListingEntry } from '../contract/port.ts';

/** What of a tree is no file, by its path. */
export interface TreeOthers {
  readonly links: Map<string, string>;
  readonly kept: Map<string, KeptEntry>;
}

type Entry = { readonly mode: KeptEntry['mode']; readonly oid: string };

/**
 * Gives the entry if it is a file, and else adds it to the others: to the links, or to what stays as it is, such as
 * submodules and paths that can't be named here.
 */
export function sortEntry(
  path: string,
  { mode, oid }: Entry,
  { links, kept }: TreeOthers,
): { readonly mode: TreeListingEntry['mode']; readonly oid: string } | undefined {
  if (mode === '160000' || isUnnameable(path)) kept.set(path, { mode, oid });
  else if (mode === '120000') links.set(path, oid);
  else return { mode, oid };
  return undefined;
}
