// Writes the difference between two trees into a folder in which people work. A file is replaced or deleted only while it
// still is what was expected, and each one holds its old bytes or its new ones and nothing between.

import { joinRootedPath, mapInLanes, parentPathOf } from '@zorlen/core';
import type { FolderLinks, NodeFsProviderClient } from '@zorlen/filesystem';
import type { FileSystemProvider } from '@zorlen/types';
import { emptyIfMissing } from '../capture/listing.ts';
import type { RevisionPort } from '../contract/port.ts';
import { isLink, lyingOf, type ImmutableRevisionTree } from '../contract/tree.ts';
import { comparePath, differingOthers, differingPaths } from '../merge/compare.ts';
import { changeFiles, type FileChange } from './changes.ts';
import { withContents } from './deferred.ts';
import { entryFilesOf } from './entry-files.ts';
import { createLargeFiles, isLarge, removeLargeFiles } from './large-files.ts';
import {
  assertNoLinkOnWay,
  createLinks,
  linkChangesAt,
  removeIfEmpty,
  removeLinks,
} from './links.ts';

export type TreeWriter = FileSystemProvider &
  Required<Pick<FileSystemProvider, 'writeFileChecked' | 'deleteFileChecked' | 'hashFiles'>> &
  Pick<NodeFsProviderClient, 'changeFilesChecked'>;

export interface Landing {
  readonly writer: TreeWriter;
  /** Absent where there are none, as among the application's own records. */
  readonly links?: FolderLinks | undefined;
  /** What lies in the folder. Files that neither tree has are left alone. */
  readonly from: ImmutableRevisionTree;
  readonly to: ImmutableRevisionTree;
  /** Needed for trees with deferred files. */
  readonly port?: Pick<RevisionPort, 'readContents'> | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** Writes the difference, and returns the paths that it changed. */
export async function landTree(landing: Landing): Promise<string[]> {
  const { writer, links, from, to, signal } = landing;
  const paths = differingPaths(from, to).toSorted(comparePath);
  const linkChanges = links ? linkChangesAt(differingOthers(from, to), from, to) : [];
  const changes = paths
    .map((path) => ({ path, before: lyingOf(from.file(path)), after: lyingOf(to.file(path)) }))
    .filter(({ before, after }) => before !== after);
  const large = changes.filter(isLarge);
  const small = changes.filter((change) => !isLarge(change));
  const appearing = [
    ...changes.filter(({ before, after }) => after && !before),
    ...linkChanges.filter(({ before, after }) => isLink(after) && !isLink(before)),
  ];
  if (links) {
    await removeLinks(links, writer, linkChanges, to);
    await assertNoLinkOnWay(links, paths);
  }

  const inPieces = async (some: readonly FileChange[], land: typeof changeFiles) => {
    for await (const piece of withContents(some, landing)) await land(writer, piece, signal);
  };

  const isFirst = entryFilesOf(from, to);
  const first = small.filter(isFirst);
  await removeHollowFolders(
    writer,
    first.filter(({ before }) => !before),
  );
  await inPieces(first, changeFiles);

  const isRemoved = ({ after }: FileChange) => !after;
  await inPieces(small.filter(isRemoved), changeFiles);
  await inPieces(
    large.map(({ path, before }) => ({ path, before, after: undefined })),
    removeLargeFiles,
  );
  await pruneEmptiedFolders(writer, changes, to);
  await removeHollowFolders(writer, appearing);
  const isLeft = (change: FileChange) => !isRemoved(change) && !isFirst(change);
  await inPieces(small.filter(isLeft), changeFiles);
  await inPieces(
    large.map(({ path, after }) => ({ path, before: undefined, after })),
    createLargeFiles,
  );
  // They come last, so that no file was written through one.
  if (links) await createLinks(links, writer, linkChanges);
  return [...new Set([...paths, ...linkChanges.map(({ path }) => path)])];
}

/** Folders that still have something in them stay, such as what the person lets Git ignore. */
async function pruneEmptiedFolders(
  writer: TreeWriter,
  changes: readonly FileChange[],
  to: ImmutableRevisionTree,
): Promise<void> {
  const folders = new Set<string>();
  for (const { path } of changes.filter(({ after }) => !after)) {
    for (let folder = parentPathOf(path); folder !== ''; folder = parentPathOf(folder)) {
      if (folders.has(folder) || !isEmptyIn(to, folder)) break;
      folders.add(folder);
    }
  }
  const deepestFirst = [...folders].toSorted(
    (one, other) => other.length - one.length || comparePath(other, one),
  );
  for (const folder of deepestFirst) {
    await removeIfEmpty(writer, folder);
  }
}

/** Nobody has empty folders in the history, so what is to lie in the place of one takes it, as with Git. */
async function removeHollowFolders(
  writer: TreeWriter,
  appearing: readonly { readonly path: string }[],
): Promise<void> {
  const wanted = new Set(appearing.map(({ path }) => path));
  const parents = new Set([...wanted].map(parentPathOf));
  await mapInLanes([...parents], lookingLanes, async (parent) => {
    const entries = (await writer.readdirEntries?.(parent).catch(emptyIfMissing)) ?? [];
    for (const { name, kind } of entries) {
      const path = joinRootedPath(parent, name);
      if (kind === 'dir' && wanted.has(path)) await removeHollowFolder(writer, path);
    }
  });
}

/** Folders looked at side by side. Each waits for the disk most of its time. */
const lookingLanes = 16;

async function removeHollowFolder(writer: TreeWriter, path: string): Promise<void> {
  const folders = [path];
  for (const folder of folders) {
    const rows = await writer.readdirWithStats?.(folder).catch(() => undefined);
    if (!rows?.every(({ type, isLink: leadsElsewhere }) => type === 'dir' && !leadsElsewhere))
      return;
    folders.push(...rows.map(({ name }) => joinRootedPath(folder, name)));
  }
  for (const folder of folders.toReversed()) await removeIfEmpty(writer, folder);
}

/** With the slash, a file of that name doesn't count. */
function isEmptyIn(tree: ImmutableRevisionTree, folder: string): boolean {
  const below = `${folder}/`;
  return tree.entries(below).next().done === true && tree.others(below).next().done === true;
}
