// Tells apart what several agents have changed in the same files, so that each turn's revision has its own agent's work.

import { isAtOrBelow } from '@zorlen/core';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import { changesBetween } from '../merge/compare.ts';
import type { LeaseRecord } from '../records/lease.ts';

/** What is known of an agent's changes. */
export type KnownChanges = Pick<LeaseRecord, 'paths' | 'isWide' | 'othersPaths'>;

/** The changed files that are left to the agents who still work there. */
export function pathsOfOthers(
  before: ImmutableRevisionTree,
  files: ImmutableRevisionTree,
  own: KnownChanges,
  others: readonly KnownChanges[],
): string[] {
  const changed = new Set(changesBetween(before, files).keys());
  // Where a folder takes the place of a file, neither can be saved without the other.
  if ([...changed].some((path) => foldersOf(path).some((folder) => changed.has(folder)))) return [];
  const isAmong = (path: string, paths: readonly string[] = []) =>
    paths.some((one) => isAtOrBelow(path, one));
  const isAnyOthers = !own.isWide && others.some(({ isWide }) => isWide);
  return [...changed].filter(
    (path) =>
      path !== attributesFileName && // large files need their lines there
      !isAmong(path, own.paths) &&
      (isAnyOthers ||
        isAmong(path, own.othersPaths) ||
        others.some(({ paths }) => isAmong(path, paths))),
  );
}

function foldersOf(path: string): string[] {
  const names = path.split('/').slice(0, -1);
  return names.map((_name, at) => names.slice(0, at + 1).join('/'));
}
