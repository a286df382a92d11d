// Writes the difference between two trees into a folder in which people work. A file is replaced or deleted only while it
// still is what was expected, and each one holds its old bytes or its new ones and nothing between.

import { codeOf, joinRootedPath, mapInLanes, messageOf, parentPathOf } from '@zorlen/core';
import { applyChangesetToProvider, splitChangeset, type FolderLinks } from '@zorlen/filesystem';
import type { EntryReceipt, FileSystemProvider } from '@zorlen/types';
import { FilesBusyError, RevisionPortError } from '../contract/errors.ts';
import {
  isLink,
  type ImmutableRevisionTree,
  type LfsPointer,
  type RevisionFile,
} from '../contract/tree.ts';
import { comparePath, differingOthers, differingPaths } from '../merge/compare.ts';
import { temporarySiblingOf } from '../records/temporary-siblings.ts';
import {
  assertNoLinkOnWay,
  changedMeanwhile,
  createLinks,
  linkChangesAt,
  removeIfEmpty,
  removeLinks,
} from './links.ts';

export type TreeWriter = FileSystemProvider &
  Required<Pick<FileSystemProvider, 'writeFileChecked' | 'deleteFileChecked' | 'hashFiles'>>;

export interface Landing {
  readonly writer: TreeWriter;
  /** Absent where there are none, as among the application's own records. */
  readonly links?: FolderLinks | undefined;
  /** What lies in the folder. Files that neither tree has are left alone. */
  readonly from: ImmutableRevisionTree;
  readonly to: ImmutableRevisionTree;
  readonly signal?: AbortSignal | undefined;
}

interface Change {
  readonly path: string;
  readonly before: RevisionFile | undefined;
  readonly after: RevisionFile | undefined;
}

/** Files that are written side by side. Each waits for the disk most of its time. */
const landingLanes = 16;

/** Writes the difference, and returns the paths that it changed. */
export async function landTree({ writer, links, from, to, signal }: Landing): Promise<string[]> {
  const paths = differingPaths(from, to).toSorted(comparePath);
  const linkChanges = links ? linkChangesAt(differingOthers(from, to), from, to) : [];
  const changes = paths.map((path): Change => ({
    path,
    before: from.file(path),
    after: to.file(path),
  }));
  const inLanes = async (some: readonly Change[], land: (change: Change) => Promise<void>) => {
    const failures: unknown[] = [];
    await mapInLanes(some, landingLanes, async (change) => {
      if (failures.length > 0 || signal?.aborted) return;
      await land(change).catch((error: unknown) => failures.push(error));
    });
    // Only now that nothing is under way any more, the files can be put back.
    if (failures.length > 0) throw failures[0];
    signal?.throwIfAborted();
  };

  const [replaced, others] = [
    changes.filter(isReplaced),
    changes.filter((one) => !isReplaced(one)),
  ];
  if (links) {
    await removeLinks(links, writer, linkChanges, to);
    await assertNoLinkOnWay(links, paths);
  }
  await inLanes(
    others.filter(({ before }) => before),
    (change) => remove(writer, change),
  );
  await pruneEmptiedFolders(writer, others, to);
  const appearing = [
    ...others.filter(({ before, after }) => after && !before),
    ...linkChanges.filter(({ before, after }) => isLink(after) && !isLink(before)),
  ];
  await mapInLanes(appearing, landingLanes, ({ path }) => removeHollowFolder(writer, path));
  await createAll(
    writer,
    others.filter(({ after }) => after),
    signal,
  );
  await inLanes(replaced, (change) => replace(writer, change));
  // They come last, so that no file was written through one.
  if (links) await createLinks(links, writer, linkChanges);
  return [...new Set([...paths, ...linkChanges.map(({ path }) => path)])];
}

/** Whether the file's old bytes can become the new ones in one step. All others are deleted and created anew. */
function isReplaced({ before, after }: Change): boolean {
  return (
    before !== undefined && before.mode === after?.mode && !before.largeObject && !after.largeObject
  );
}

async function replace(writer: TreeWriter, { path, before, after }: Change): Promise<void> {
  const preconditions = [{ path, expected: before!.content }];
  const { status } = await writer.writeFileChecked({ path, data: after!.content, preconditions });
  if (status === 'conflict') throw changedMeanwhile(path);
}

async function remove(writer: TreeWriter, { path, before }: Change): Promise<void> {
  if (before!.largeObject) return removeLarge(writer, path, before!.largeObject);
  const preconditions = [{ path, expected: before!.content }];
  const { status } = await writer.deleteFileChecked({ path, preconditions });
  if (status === 'conflict') throw changedMeanwhile(path);
}

/**
 * Reading a large file takes long, so it is moved aside first. What is saved under its name meanwhile is another file.
 */
async function removeLarge(writer: TreeWriter, path: string, { oid }: LfsPointer): Promise<void> {
  const aside = temporarySiblingOf(path, 'backup');
  await writer.rename(path, aside).catch((error: unknown) => {
    throw codeOf(error) === 'ENOENT' ? changedMeanwhile(path) : error;
  });
  const { [aside]: digest } = await writer.hashFiles([aside]);
  if (digest !== oid) {
    if (!(await writer.exists(path))) await writer.rename(aside, path);
    throw changedMeanwhile(path);
  }
  await writer.unlink(aside);
}

async function createAll(
  writer: TreeWriter,
  changes: readonly Change[],
  signal: AbortSignal | undefined,
): Promise<void> {
  const entries = changes.map(({ path, after }) => {
    const { content, largeObject, mode } = after!;
    // Without a mode, a file gets what the person's own new files get.
    const executable = mode === '100755' && { mode };
    return {
      op: 'write',
      path,
      data: largeObject ?? content,
      create: true,
      ...executable,
    } as const;
  });
  for (const piece of splitChangeset(entries)) {
    signal?.throwIfAborted();
    const { entries: receipts } = await applyChangesetToProvider(writer, { entries: piece });
    raiseRefusal(
      piece.map((entry) => ('path' in entry ? entry.path : '')),
      receipts,
    );
  }
}

function raiseRefusal(paths: readonly string[], receipts: readonly EntryReceipt[]): void {
  const refused = paths.filter((_path, index) => receipts[index]?.outcome !== 'applied');
  const [path, ...others] = refused;
  if (path === undefined) return;
  const { error } = receipts[paths.indexOf(path)]!;
  const tail =
    others.length === 0
      ? ''
      : ` ${others.length} more ${others.length === 1 ? 'file was' : 'files were'} refused: ${others.join(', ')}.`;
  if (codeOf(error) === 'EEXIST' || codeOf(error) === 'EISDIR') {
    const message = `${path} was created while these files were being updated.${tail}`;
    throw new FilesBusyError(message);
  }
  const message = `Writing ${path} did not apply. ${messageOf(error)}${tail}`;
  throw new RevisionPortError('ENGINE_FAILED', message, { cause: error });
}

/** Folders that still have something in them stay, such as what the person lets Git ignore. */
async function pruneEmptiedFolders(
  writer: TreeWriter,
  changes: readonly Change[],
  to: ImmutableRevisionTree,
): Promise<void> {
  const folders = new Set<string>();
  for (const { path } of changes.filter(({ after }) => !after)) {
    for (let folder = parentPathOf(path); folder !== ''; folder = parentPathOf(folder)) {
      if (isEmptyIn(to, folder)) folders.add(folder);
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
