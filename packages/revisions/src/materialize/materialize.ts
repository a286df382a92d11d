// Writes the files of a revision into a checkout, whole or not at all. The person may be editing there, the disk may fill
// up, and this process may end at any moment. So before the first file changes, a record tells what lay there and what is
// to; whoever finds the record later puts back what this had changed, and only that.

import { isNotFoundError, joinRootedPath, messageOf, parentPathOf } from '@zorlen/core';
import type { FolderLinks } from '@zorlen/filesystem';
import type { FileSystemProvider } from '@zorlen/types';
import { withoutPairs } from '../capture/line-ends.ts';
import { emptyIfMissing } from '../capture/listing.ts';
import { FilesBusyError } from '../contract/errors.ts';
import type { RevisionPort } from '../contract/port.ts';
import {
  ImmutableRevisionTree,
  isFile,
  isKept,
  isLink,
  lyingOf,
  type RevisionFile,
  type TreeItem,
} from '../contract/tree.ts';
import type { AttributesFiles } from '../large-objects/attributes.ts';
import { attributesAt, filteredIn } from '../large-objects/foreign-filters.ts';
import { pointerFileOf } from '../large-objects/pointer.ts';
import { largeObjectThresholdBytes } from '../large-objects/policy.ts';
import { changesBetween, differingPaths, isSameItem, sameContent } from '../merge/compare.ts';
import { readContents, readPartly } from '../merge/deferred.ts';
import type { MergeOptions } from '../merge/trees.ts';
import type { ControlRecord } from '../records/control-record.ts';
import { parseTemporarySibling } from '../records/temporary-siblings.ts';
import type { TreeReplacement } from '../records/tree-replacement.ts';
import { joinEdit, type InterruptedEdit } from './interrupted-edits.ts';
import { landTree, type Landing, type TreeWriter } from './landing.ts';
import { createWayLook, linkAt } from './links.ts';

export interface CheckoutFolder {
  readonly files: FileSystemProvider;
  readonly writer: TreeWriter;
  readonly links: FolderLinks;
  /** The disk keeps no modes, so what it says of them tells nothing. */
  readonly lacksModes?: () => Promise<boolean>;
}

/** What happens to edits of files that are put back. */
export interface EditKeeping {
  readonly mergeOptions: MergeOptions;
  /** Keeps the edited file elsewhere until the person decides. False where nobody can be asked: then it stays. */
  readonly keepEdit: (edit: InterruptedEdit) => Promise<boolean>;
}

export interface Materialization extends EditKeeping {
  readonly folder: CheckoutFolder;
  /** Where the record is kept. */
  readonly record: ControlRecord<TreeReplacement | null>;
  /** What the record says, should it be needed. */
  readonly replacement: TreeReplacement;
  readonly before: ImmutableRevisionTree;
  readonly target: ImmutableRevisionTree;
  readonly port: Landing['port'];
  /** Looks at the files once all are in place. When it fails, they are put back. */
  readonly verify?: (() => Promise<void>) | undefined;
  /** What has to lie there when it fails, if that isn't the same any more: the person's own Git may have moved on. */
  readonly beforeNow?: () => Promise<ImmutableRevisionTree | undefined>;
  /** Moves the branch or the checkout then. When it fails, the files are put back. */
  readonly publish?: (() => Promise<void>) | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** To be called by whoever has the fence of the checkout. Returns the paths that it changed. */
export async function materializeTree(options: Materialization): Promise<string[]> {
  const { folder, record, replacement, before, target, port } = options;
  const { verify, publish, signal } = options;
  await record.write(replacement);
  try {
    const paths = await landTree({ ...folder, from: before, to: target, port, signal });
    signal?.throwIfAborted();
    await verify?.();
    await publish?.();
    const cleared = record.write(null);
    // What has moved on must keep its new files, even on a full disk. The record no longer speaks of where it stands.
    await (publish ? cleared.catch(() => undefined) : cleared);
    return paths;
  } catch (error) {
    const second = await Promise.resolve(options.beforeNow?.())
      .then((now = before) => putBack({ ...options, before: now }))
      .then(() => record.write(null))
      .catch((failure: unknown) => [failure]);
    if (!second) throw error;
    const message = `${messageOf(error)} The prior files could not be restored completely.`;
    throw new AggregateError([error, ...second], message, { cause: error });
  }
}

/**
 * Puts back what an earlier replacement had changed before it was interrupted. Returns the paths that this was about, or
 * nothing if there was none. Once the checkout stands at another revision, the replacement was complete, or the person has
 * gone on with their own Git.
 */
export async function repairTornCheckout({
  folder,
  record,
  port,
  place,
  withLineEnds = async (tree) => tree,
  leftAlone = () => new Set(),
  ...keeping
}: EditKeeping &
  Pick<Materialization, 'folder' | 'record'> & {
    readonly port: Pick<
      RevisionPort,
      | 'attributesBeside'
      | 'describe'
      | 'diff'
      | 'listTree'
      | 'readContents'
      | 'readRevision'
      | 'readTree'
    >;
    readonly place: Pick<TreeReplacement, 'branch' | 'head'>;
    /** Those of the paths that no replacement changes. */
    readonly leftAlone?: (paths: readonly string[]) => ReadonlySet<string>;
    /** The files with the line ends that they get on the disk. */
    readonly withLineEnds?: (
      tree: ImmutableRevisionTree,
      paths: Iterable<string>,
      attributes: AttributesFiles,
    ) => Promise<ImmutableRevisionTree>;
  }): Promise<readonly string[] | undefined> {
  const replacement = await record.read();
  if (!replacement) return undefined;
  const { branch, head, before: from, target: to } = replacement;
  const isUnfinished = branch === place.branch && head === place.head;
  const changes = await port.diff({ from, to }).catch((error: unknown) => {
    if (isUnfinished) throw error;
    return []; // the store may have been cleaned up since
  });
  const differing = changes.map(({ path }) => path);
  if (isUnfinished) {
    const isFiltered = await filteredIn(port, [from, to]); // such files were left alone
    const apart = leftAlone(differing);
    const paths = differing.filter((path) => !isFiltered(path) && !apart.has(path));
    const trees = [from, to].map(async (id) => {
      const tree = await readPartly(port, id, paths);
      return tree && withLineEnds(tree, paths, await attributesAt(port, id));
    });
    const [before, target] = await Promise.all(trees);
    if (before && target) await putBack({ folder, port, before, target, ...keeping });
  }
  await record.write(null);
  return differing;
}

type Restoring = EditKeeping & Pick<Materialization, 'folder' | 'port' | 'before' | 'target'>;

/** Who has just edited a file may go on with others. Each time, fewer are left to be put back. */
const puttingBackTries = 10;

async function putBack(options: Restoring): Promise<void> {
  for (let tries = 1; ; tries += 1) {
    try {
      return await putBackOnce(options);
    } catch (error) {
      if (tries === puttingBackTries || !(error instanceof FilesBusyError)) throw error;
    }
  }
}

/**
 * Where the folder has what the target has, it gets back what was there before, also below an edit. Whatever else it has is
 * the person's.
 */
async function putBackOnce(restoring: Restoring): Promise<void> {
  const { folder, port, before, target } = restoring;
  await returnBackups(folder, before, target);
  const linkOnWayTo = createWayLook(folder.links);
  const found = new Map<string, TreeItem | undefined>();
  const wanted = new Map<string, TreeItem | undefined>();
  for (const path of changesBetween(before, target).keys()) {
    const [old, replaced] = [before.item(path), target.item(path)].map(lyingOf);
    if (old === replaced) continue; // it stayed
    if (isKept(old) || isKept(replaced)) continue; // there is nothing but an empty folder
    const link = await linkOnWayTo(path);
    if (link !== undefined && !isLink(target.item(link))) continue; // the person has put it there
    const now = link === undefined ? await itemAt(folder, path, [old, replaced]) : undefined;
    // A file that is missing may have been about to be replaced.
    if (now && !isSameItem(now, replaced)) {
      const joined = isSameItem(now, old) ? undefined : await withEarlierText(path, now, restoring);
      if (!joined) continue;
      found.set(path, now);
      wanted.set(path, joined);
      continue;
    }
    // Of files that are the same, the one from the revision may come without its bytes, and takes no room then.
    found.set(path, hasLargeObject(now) === hasLargeObject(replaced) ? now && replaced : now);
    wanted.set(path, old);
  }
  const none = new ImmutableRevisionTree();
  await landTree({ ...folder, port, from: none.with(found), to: none.with(wanted) });
}

/** What becomes of a file that somebody has edited, or nothing where it stays. */
async function withEarlierText(
  path: string,
  edited: TreeItem,
  { port, before, target, keepEdit, mergeOptions }: Restoring,
): Promise<RevisionFile | undefined> {
  const [earlier, replaced] = [before.item(path), target.item(path)].map(lyingOf);
  if (!isFile(earlier) || !isFile(edited) || (replaced && !isFile(replaced))) return undefined;
  const contents = await readContents(port, [earlier, replaced]);
  const whole = <File extends RevisionFile | undefined>(file: File) => {
    const content = file && contents.get(file);
    return content ? { content, mode: file.mode } : file;
  };
  const edit = { path, earlier: whole(earlier), target: whole(replaced), edited };
  const joined = joinEdit(edit, mergeOptions);
  if (joined !== 'both') return joined && { ...joined, ...lineEndsOf(edited) };
  return (await keepEdit(edit)) ? earlier : undefined;
}

function lineEndsOf({ lineEnds }: RevisionFile): Pick<RevisionFile, 'lineEnds'> {
  return lineEnds ? { lineEnds } : {};
}

/** What lies at the path now, in the form of those that are expected there. */
export async function itemAt(
  folder: CheckoutFolder,
  path: string,
  expected: readonly (TreeItem | undefined)[],
): Promise<TreeItem | undefined> {
  const link = await linkAt(folder.links, path, expected);
  if (link) return link;
  const found = await fileAt(folder, path, expected.some(hasLargeObject));
  const file = found && (await folder.lacksModes?.()) ? withModeOf(expected, found) : found;
  const texts = expected.filter((one) => isFile(one) && one.lineEnds !== undefined);
  if (!file || texts.length === 0 || texts.some((one) => isSameItem(one, file))) return file;
  const content = withoutPairs(file.content);
  return content === file.content ? file : { ...file, content, lineEnds: 'pairs' };
}

function withModeOf(expected: readonly (TreeItem | undefined)[], file: RevisionFile): RevisionFile {
  const files = expected.filter(isFile);
  const { mode } = files.find((one) => sameContent(one, file)) ?? files[0] ?? file;
  return { ...file, mode };
}

function hasLargeObject(item: TreeItem | undefined): boolean {
  return isFile(item) && item.largeObject !== undefined;
}

/** Large files are moved aside before they are replaced. Where one is missing, its backup is the only copy of it. */
async function returnBackups(
  { files, writer }: CheckoutFolder,
  before: ImmutableRevisionTree,
  target: ImmutableRevisionTree,
): Promise<void> {
  const paths = differingPaths(before, target).filter((path) => before.file(path)?.largeObject);
  for (const folder of new Set(paths.map(parentPathOf))) {
    for (const name of await files.readdir(folder).catch(emptyIfMissing)) {
      const backup = joinRootedPath(folder, name);
      const { originalPath = '', role } = parseTemporarySibling(backup) ?? {};
      if (role !== 'backup' || !paths.includes(originalPath)) continue;
      if (!(await files.exists(originalPath))) await writer.rename(backup, originalPath);
      const { [backup]: digest } = await writer.hashFiles([backup]);
      if (digest === before.file(originalPath)?.largeObject?.oid) await writer.unlink(backup);
    }
  }
}

/** The file as it is on the disk, or nothing where there is none. */
async function fileAt(
  { files }: CheckoutFolder,
  path: string,
  isLarge: boolean,
): Promise<RevisionFile | undefined> {
  try {
    const { size, type } = await files.stat(path);
    if (type !== 'file') return undefined;
    const mode = (await files.getFileMode?.(path)) ?? '100644';
    if (!isLarge || size <= largeObjectThresholdBytes || !files.hashFiles) {
      return { content: await files.readFile(path), mode };
    }
    const { [path]: oid = '' } = await files.hashFiles([path]);
    const largeObject = { oid, size };
    return { content: pointerFileOf(largeObject), mode, largeObject };
  } catch (error) {
    if (isNotFoundError(error)) return undefined;
    throw error;
  }
}
