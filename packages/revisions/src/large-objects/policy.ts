// Which files are kept as large objects: those that the attributes send through Git LFS, as Git itself would do, and
// those that are too large for anything else.

import type { ObjectFormat } from '../contract/port.ts';
import { ImmutableRevisionTree, type RevisionFile, type TreeFolder } from '../contract/tree.ts';
import { blobOid } from '../objects/blob-ids.ts';
import {
  attributesFileName,
  largeObjectVerdict,
  type AttributesFiles,
  type AttributesReading,
} from './attributes.ts';
import { generatedGitattributesContent } from './generated-blocks.ts';
import { lfsPointerFor, maximumPointerBytes, pointerFileOf, readLfsPointer } from './pointer.ts';

/** Larger texts can neither be merged nor compared. */
export const largeObjectThresholdBytes = 4 * 1024 * 1024;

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
  { basis = [], recorded = new Set(), ignoreCase = false, format }: RecordingOptions,
): RecordedFiles {
  const verdict = largeObjectVerdict(attributesIn(tree), { ignoreCase });
  const isLarge = largeRuleOf(verdict, basis);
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
  { basis = [], ignoreCase = false }: Pick<RecordingOptions, 'basis' | 'ignoreCase'>,
): (path: string, size: number) => boolean {
  return largeRuleOf(largeObjectVerdict(attributes, { ignoreCase }), basis);
}

function largeRuleOf(
  verdict: (path: string) => boolean | undefined,
  basis: LargeObjectBasis,
): (path: string, size: number) => boolean {
  return (path, size) =>
    size > 0 && (verdict(path) ?? (isTooLarge(size) && !isKeptWhole(basis, path)));
}

function isTooLarge(size: number): boolean {
  return size > largeObjectThresholdBytes;
}

/** A repository that began without Git LFS goes on without it for the files that it has. */
function isKeptWhole(basis: LargeObjectBasis, path: string): boolean {
  return basis.some((parent) => isTooLarge(parent.get(path)?.size ?? 0));
}

/**
 * The tree with a line in its attributes for each large file that no line speaks of, or nothing when there is none. Git
 * would show the pointers of such files as their contents.
 */
export function withOwedAttributes(
  tree: ImmutableRevisionTree,
  { basis = [], recorded = new Set(), ignoreCase = false, format }: RecordingOptions,
): ImmutableRevisionTree | undefined {
  const verdict = largeObjectVerdict(attributesIn(tree), { ignoreCase });
  const owed: string[] = [];
  for (const { path, content, largeObject, deferred } of tree.entries()) {
    const isLarge = largeObject !== undefined || isTooLarge(deferred?.size ?? content.length);
    if (!isLarge || verdict(path) !== undefined || isKeptWhole(basis, path)) continue;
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
