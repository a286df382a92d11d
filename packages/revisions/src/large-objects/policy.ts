// Which files are kept as large objects: those that the attributes send through Git LFS, as Git itself would do, and
// those that are too large for anything else.

import type { LargeFileKeepers, ObjectFormat } from '../contract/port.ts';
import { ImmutableRevisionTree, type RevisionFile, type TreeFolder } from '../contract/tree.ts';
import { blobOid } from '../objects/blob-ids.ts';
import {
  attributesFileName,
  largeObjectVerdict,
  type AttributesFiles,
  type AttributesReading,
} from './attributes.ts';
import { generatedGitattributesContent, withEmptyBlock } from './generated-blocks.ts';
import { lfsPointerFor, maximumPointerBytes, pointerFileOf, readLfsPointer } from './pointer.ts';

/** Larger texts can neither be merged nor compared. */
export const largeObjectThresholdBytes = 4 * 1024 * 1024;

/** Git hosts refuse larger ones, and everything that comes after them. */
export const largestInHistoryBytes = 100_000_000;

interface RecordedFile {
  readonly oid: string;
  readonly size: number;
}

/** What the parents of a revision have under each path. */
export type LargeObjectBasis = readonly ReadonlyMap<string, RecordedFile>[];

export interface RecordingOptions extends AttributesReading {
  /** Absent for a revision without parents. */
  readonly basis?: LargeObjectBasis | undefined;
  /** Contents that some revision has as they are, by their ids. Under any name, they stay so. */
  readonly recorded?: ReadonlySet<string> | undefined;
  /** Without them, all files count as large that could be. */
  readonly keepers?: LargeFileKeepers | undefined;
  readonly format: ObjectFormat;
}

export interface RecordedFiles {
  /** The files, with pointers in place of large objects. */
  readonly tree: ImmutableRevisionTree;
  /** The contents that the tree no longer has, by their oids. */
  readonly objects: ReadonlyMap<string, Uint8Array>;
  readonly hasLargeObjects: boolean;
  /** The ids of what became a large object for its size alone. A revision may have it as it is. */
  readonly sizeable: ReadonlySet<string>;
  /** Deferred files whose bytes lie in the wrong place by now. They have to be read to be recorded. */
  readonly unread: readonly string[];
}

/** The files as a revision records them. */
export function cleanLargeObjects(
  tree: ImmutableRevisionTree,
  { basis = [], recorded = new Set(), ignoreCase = false, keepers, format }: RecordingOptions,
): RecordedFiles {
  const attributes = attributesIn(tree);
  const verdict = largeObjectVerdict(attributes, { ignoreCase });
  const isLarge = largeFileRule(attributes, { basis, ignoreCase, keepers });
  const sizeable = new Set<string>();
  const objects = new Map<string, Uint8Array>();
  const changes = new Map<string, RevisionFile>();
  const unread: string[] = [];
  let hasLargeObjects = false;
  for (const { path, content, mode, largeObject, deferred } of tree.entries()) {
    hasLargeObjects ||= largeObject !== undefined;
    const size = deferred?.size ?? content.length;
    if (largeObject) continue;
    if (!isLarge(path, size)) {
      if (deferred?.beside) unread.push(path);
      continue;
    }
    if (readLfsPointer(content)) continue;
    const oid = () => deferred?.oid ?? blobOid(content, format);
    // A file that went into the history before the attributes spoke of it stays as it is until it changes. A merge changes it
    // where one side has had it moved out.
    const before = basis.flatMap((parent) => parent.get(path) ?? []);
    const isSame = (file: RecordedFile) => file.size === size && file.oid === oid();
    if (before.length > 0 && before.every(isSame)) continue;
    if (verdict(path) === undefined) {
      if (recorded.has(oid())) continue;
      sizeable.add(oid());
    }
    if (deferred?.beside) {
      hasLargeObjects = true;
      changes.set(path, { content: pointerFileOf(deferred.beside), mode });
      continue;
    }
    if (deferred) {
      unread.push(path);
      continue;
    }
    const { pointer, bytes } = lfsPointerFor(content);
    objects.set(pointer.oid, content);
    changes.set(path, { content: bytes, mode });
  }
  return {
    tree: changes.size > 0 ? tree.with(changes) : tree,
    objects,
    hasLargeObjects: hasLargeObjects || objects.size > 0,
    sizeable,
    unread,
  };
}

/** Tells from a file's path and size whether it is a large object. */
export function largeFileRule(
  attributes: AttributesFiles,
  { ignoreCase = false, ...options }: Omit<RecordingOptions, 'format' | 'recorded'>,
): (path: string, size: number) => boolean {
  const verdict = largeObjectVerdict(attributes, { ignoreCase });
  const isTooLarge = sizeRule(attributes, options);
  return (path, size) => size > 0 && (verdict(path) ?? isTooLarge(path, size));
}

/** Tells which files are large objects for their size, where no line of the attributes speaks of them. */
function sizeRule(
  attributes: AttributesFiles,
  { basis = [], keepers }: Pick<RecordingOptions, 'basis' | 'keepers'>,
): (path: string, size: number) => boolean {
  const isForGitLfs =
    !keepers || (keepers.hasGitLfs && (!keepers.isAdopted || namesGitLfs(attributes)));
  const limit = isForGitLfs ? largeObjectThresholdBytes : largestInHistoryBytes;
  return (path, size) => size > limit && !isKeptWhole(basis, path, size);
}

/** Whether the person uses Git LFS. Our own lines don't tell: a single huge file brings some. */
function namesGitLfs(attributes: AttributesFiles): boolean {
  return attributes
    .values()
    .some((text) => /^(?!\s*#).*\sfilter=lfs(?:\s|$)/m.test(withEmptyBlock(text)));
}

/** A repository goes on without Git LFS for the files that it has, as long as its host takes them. */
function isKeptWhole(basis: LargeObjectBasis, path: string, size: number): boolean {
  const limit = size > largestInHistoryBytes ? largestInHistoryBytes : largeObjectThresholdBytes;
  return basis.some((parent) => (parent.get(path)?.size ?? 0) > limit);
}

/**
 * The tree with a line in its attributes for each large file that no line speaks of, or nothing when there is none. Git
 * would show the pointers of such files as their contents.
 */
export function withOwedAttributes(
  tree: ImmutableRevisionTree,
  { basis, recorded = new Set(), ignoreCase = false, keepers, format }: RecordingOptions,
): ImmutableRevisionTree | undefined {
  const attributes = attributesIn(tree);
  const verdict = largeObjectVerdict(attributes, { ignoreCase });
  const isTooLarge = sizeRule(attributes, { basis, keepers });
  const owed: string[] = [];
  for (const { path, content, largeObject, deferred } of tree.entries()) {
    const isLarge = largeObject !== undefined || isTooLarge(path, deferred?.size ?? content.length);
    if (!isLarge || verdict(path) !== undefined) continue;
    if (largeObject || !recorded.has(deferred?.oid ?? blobOid(content, format))) owed.push(path);
  }
  if (owed.length === 0) return undefined;
  const existing = tree.file(attributesFileName);
  const text = existing && Buffer.from(existing.content).toString();
  const content = Buffer.from(generatedGitattributesContent(text, owed));
  return tree.with(new Map([[attributesFileName, { ...existing, content }]]));
}

export function attributesIn(tree: ImmutableRevisionTree): Map<string, string> {
  const files = new Map<string, string>();
  const visit = (folder: TreeFolder, prefix: string) => {
    const found = folder.files.get(attributesFileName);
    if (found) files.set(prefix + attributesFileName, Buffer.from(found.content).toString());
    for (const [name, child] of folder.folders) visit(child, `${prefix}${name}/`);
  };
  visit(tree.root, '');
  return files;
}

export function mayBePointerSize(size: number): boolean {
  return size <= maximumPointerBytes;
}
