// Links and the folders of submodules, which landing a tree makes and removes beside the files.

import { codeOf, parentPathOf, sameBytes } from '@zorlen/core';
import type { FolderLinks } from '@zorlen/filesystem';
import { FilesBusyError, RevisionPortError } from '../contract/errors.ts';
import {
  isLink,
  type ImmutableRevisionTree,
  type RevisionLink,
  type TreeItem,
} from '../contract/tree.ts';
import { comparePath, isSameItem } from '../merge/compare.ts';
import type { TreeWriter } from './landing.ts';

export interface LinkChange {
  readonly path: string;
  readonly before: TreeItem | undefined;
  readonly after: TreeItem | undefined;
}

export function linkChangesAt(
  paths: readonly string[],
  from: ImmutableRevisionTree,
  to: ImmutableRevisionTree,
): LinkChange[] {
  return paths
    .toSorted(comparePath)
    .map((path) => ({ path, before: from.item(path), after: to.item(path) }));
}

/** The link at the path. Where the disk can't hold links, a file stands for it that has one of the expected targets. */
export async function linkAt(
  links: FolderLinks,
  path: string,
  expected: readonly (TreeItem | undefined)[],
): Promise<RevisionLink | undefined> {
  const target = await links.read(path);
  if (target) return { mode: '120000', content: target };
  const text = await links.readText(path);
  return text && expected.filter(isLink).find(({ content }) => sameBytes(content, text));
}

/** Removes links that are still what they were, and the folders of submodules that have nothing in them. */
export async function removeLinks(
  links: FolderLinks,
  writer: TreeWriter,
  changes: readonly LinkChange[],
  to: ImmutableRevisionTree,
): Promise<void> {
  for (const { path, before, after } of changes) {
    if (isLink(before)) {
      const now = await linkAt(links, path, [before]);
      if (isSameItem(now, before)) await links.remove(path);
      else if (now || (await writer.exists(path))) throw changedMeanwhile(path);
    } else if (isSubmodule(before) && !isSubmodule(after)) {
      const isFree = await removeIfEmpty(writer, path);
      if (isFree || (!after && to.entries(path).next().done)) continue;
      const message = `${path} holds a submodule, where other files are to be. Move it away first.`;
      throw new RevisionPortError('CHECKOUT_CONFLICT', message);
    }
  }
}

/** Returns false where something is in the folder. */
export async function removeIfEmpty(writer: TreeWriter, path: string): Promise<boolean> {
  try {
    await writer.rmdir(path);
    return true;
  } catch (error) {
    const code = codeOf(error) ?? '';
    if (code === 'ENOENT') return true;
    if (['ENOTEMPTY', 'EEXIST', 'ENOTDIR'].includes(code)) return false;
    throw error;
  }
}

/** Makes links, and the empty folders in which Git expects submodules. */
export async function createLinks(
  links: FolderLinks,
  writer: TreeWriter,
  changes: readonly LinkChange[],
): Promise<void> {
  for (const { path, after } of changes) {
    if (isLink(after)) {
      await links.create(path, after.content).catch((error: unknown) => {
        if (codeOf(error) !== 'EEXIST') throw error;
        throw changedMeanwhile(path);
      });
    } else if (isSubmodule(after) && !(await writer.exists(path))) {
      await writer.mkdir(path, { recursive: true });
    }
  }
}

function isSubmodule(item: TreeItem | undefined): boolean {
  return item?.mode === '160000';
}

/** Finds links on the way to files. Whoever wrote through one would change what lies elsewhere. */
export function createWayLook(links: FolderLinks) {
  const looks = new Map<string, Promise<string | undefined>>();
  const linkAt = (folder: string): Promise<string | undefined> =>
    looks.getOrInsertComputed(folder, async () => {
      if (folder === '') return undefined;
      const above = await linkAt(parentPathOf(folder));
      return above ?? ((await links.read(folder)) && folder);
    });
  return (path: string) => linkAt(parentPathOf(path));
}

export async function assertNoLinkOnWay(
  links: FolderLinks,
  paths: readonly string[],
): Promise<void> {
  const linkOnWayTo = createWayLook(links);
  for (const path of paths) {
    const link = await linkOnWayTo(path);
    if (link === undefined) continue;
    const message = `${link} is a link here, and a folder in these files. Move it away first.`;
    throw new RevisionPortError('CHECKOUT_CONFLICT', message);
  }
}

export function changedMeanwhile(path: string): FilesBusyError {
  return new FilesBusyError(`${path} changed while these files were being updated.`);
}
