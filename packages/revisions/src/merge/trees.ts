// Merges all files of two sides that began with the same base. What can't be settled stays a value, `MergeConflict`, and
// no file ever gets marks of a conflict.

import { isAtOrBelow } from '@zorlen/core';
import {
  defaultParameterRecord,
  parameterRecordsFolder,
  serializeParameterRecord,
} from '@zorlen/parameters';
import { parseProjectIdentityBytes, projectIdentityPath } from '@zorlen/project';
import type { FileMode } from '@zorlen/types';
import {
  ImmutableRevisionTree,
  isFile,
  type RevisionFile,
  type TreeItem,
} from '../contract/tree.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import { readLfsPointer } from '../large-objects/pointer.ts';
import { mergeAttributes } from './attributes.ts';
import { changesBetween, comparePath, isSameItem, sameContent } from './compare.ts';
import {
  mergeParameterRecord,
  type FileMerge,
  type ParameterRecordCodec,
  type ParametersConflict,
  type Sides,
} from './json.ts';
import { decodeText, mergeText, type Preference, type TextSides } from './text.ts';

export type MergeConflict =
  | {
      readonly type: 'add-add';
      readonly path: string;
      readonly ours: Uint8Array;
      readonly theirs: Uint8Array;
    }
  /** One side deleted the file, the other one changed it. */
  | {
      readonly type: 'modify-delete';
      readonly path: string;
      readonly modifiedBy: 'ours' | 'theirs';
      readonly base: Uint8Array;
      readonly modified: Uint8Array;
    }
  | ParametersConflict
  | (Sides<Uint8Array> & { readonly type: 'binary'; readonly path: string })
  | (TextSides & {
      readonly type: 'text';
      readonly path: string;
      readonly reason: 'overlap' | 'analysis-limit';
    })
  | {
      readonly type: 'mode';
      readonly path: string;
      readonly ours: FileMode | undefined;
      readonly theirs: FileMode | undefined;
    }
  /** Both sides changed a link or a submodule, or one of them has something else in its place. */
  | { readonly type: 'link'; readonly path: string }
  /** What is a file on one side is a folder on the other. */
  | {
      readonly type: 'file-directory';
      readonly path: string;
      readonly directoryPath: string;
      readonly fileSide: 'ours' | 'theirs';
    };

export interface MergeOptions {
  /** Without it, no saved parameters are merged. */
  readonly parameters?: ParameterRecordCodec;
  readonly prefer?: Preference;
}

export type TreeMergeResult =
  | { readonly status: 'merged'; readonly tree: ImmutableRevisionTree }
  | {
      readonly status: 'conflicted';
      /** In the order of their paths. */
      readonly conflicts: readonly MergeConflict[];
      /** All that is settled. */
      readonly merged: ImmutableRevisionTree;
    };

type MaybeFile = RevisionFile | undefined;

export function mergeRevisionTrees(
  base: ImmutableRevisionTree,
  ours: ImmutableRevisionTree,
  theirs: ImmutableRevisionTree,
  options: MergeOptions = {},
): TreeMergeResult {
  const settled = new Map<string, TreeItem | undefined>();
  const conflicts = new Map<string, MergeConflict>();
  // Where they changed nothing, our file stands.
  for (const path of changesBetween(base, theirs).keys()) {
    const items = { base: base.item(path), ours: ours.item(path), theirs: theirs.item(path) };
    if (Object.values(items).some((item) => item && !isFile(item))) {
      const item = sideThatChanged(items);
      settled.set(path, item === 'both' ? undefined : item);
      if (item === 'both') conflicts.set(path, { type: 'link', path });
      continue;
    }
    const sides = { base: base.file(path), ours: ours.file(path), theirs: theirs.file(path) };
    const merge = mergeFile(path, sides, options);
    if (merge.status === 'conflicted') conflicts.set(path, merge.conflict);
    settled.set(path, merge.status === 'conflicted' ? undefined : merge.file);
  }
  let merged = ours.with(settled);
  const collisions = settled.size > 0 ? prefixCollisions(merged, conflicts, ours) : [];
  for (const { conflict, paths } of collisions) {
    merged = merged.with(new Map(paths.map((path) => [path, undefined])));
    for (const path of paths) conflicts.delete(path);
    conflicts.set(conflict.path, conflict);
  }
  if (conflicts.size === 0) return { status: 'merged', tree: merged };
  const sorted = [...conflicts.values()].toSorted((one, other) =>
    comparePath(one.path, other.path),
  );
  return { status: 'conflicted', conflicts: sorted, merged };
}

/** Links and submodules are taken whole. */
function sideThatChanged({ base, ours, theirs }: Sides<TreeItem | undefined>) {
  if (isSameItem(base, ours) || isSameItem(ours, theirs)) return theirs;
  return isSameItem(base, theirs) ? ours : 'both';
}

type MergedFile =
  | { readonly status: 'merged'; readonly file: MaybeFile }
  | { readonly status: 'conflicted'; readonly conflict: MergeConflict };

function mergeFile(path: string, given: Sides<MaybeFile>, options: MergeOptions): MergedFile {
  const sides = withFirstRecord(path, given);
  const structural = resolveStructuralMerge({ path, ...sides });
  if (path === attributesFileName && structural.status !== 'resolved') {
    const { base, ours, theirs } = sides;
    const content =
      ours &&
      theirs &&
      mergeAttributes({ base: base?.content, ours: ours.content, theirs: theirs.content });
    if (content) return withMode(path, { content, mode: ours.mode }, sides);
  }
  if (path === projectIdentityPath && structural.status !== 'resolved') {
    return { status: 'merged', file: firstIdentity(sides.ours, sides.theirs) };
  }
  if (structural.status === 'conflicted') return structural;
  if (structural.status === 'resolved') {
    const { file } = structural;
    return file ? withMode(path, file, sides) : { status: 'merged', file: undefined };
  }
  const { base, ours, theirs } = structural;
  const merge =
    isLargeObject(base) || isLargeObject(ours) || isLargeObject(theirs)
      ? binaryConflict(path, structural)
      : mergeChangedFile(path, contentsOf(structural), options);
  return merge.status === 'conflicted'
    ? merge
    : withMode(path, { content: merge.content, mode: ours.mode }, sides);
}

/** Two computers may each have set the first value of a model. Both began with its own values, and no record. */
function withFirstRecord(path: string, sides: Sides<MaybeFile>): Sides<MaybeFile> {
  const { base, ours, theirs } = sides;
  if (base || !ours || !theirs || !isAtOrBelow(path, parameterRecordsFolder)) return sides;
  const content = serializeParameterRecord(defaultParameterRecord);
  return { ...sides, base: { content, mode: ours.mode } };
}

/** An id means nothing to the person. All computers take the same one of two, whoever merges them. */
function firstIdentity(ours: MaybeFile, theirs: MaybeFile): MaybeFile {
  const idOf = (file: MaybeFile) => {
    try {
      return file && parseProjectIdentityBytes(file.content).projectId;
    } catch {
      return undefined;
    }
  };
  const [our, their] = [idOf(ours), idOf(theirs)];
  if (our === undefined || their === undefined) return our === undefined ? (theirs ?? ours) : ours;
  return their < our ? theirs : ours;
}

/** The texts of pointers must never be merged line by line. */
function isLargeObject({ largeObject, content }: RevisionFile): boolean {
  return largeObject !== undefined || readLfsPointer(content) !== undefined;
}

function contentsOf({ base, ours, theirs }: Sides<RevisionFile>): Sides<Uint8Array> {
  return { base: base.content, ours: ours.content, theirs: theirs.content };
}

export type StructuralMerge =
  /** Without a file, the path is deleted. */
  | { readonly status: 'resolved'; readonly file?: RevisionFile }
  | { readonly status: 'conflicted'; readonly conflict: MergeConflict }
  | (Sides<RevisionFile> & { readonly status: 'both-modified' });

/** Settles a path that one side has left as it was, and tells what stands in the way where that is no text. */
export function resolveStructuralMerge({
  path,
  base,
  ours,
  theirs,
}: Sides<MaybeFile> & { readonly path: string }): StructuralMerge {
  const resolved = (file: MaybeFile): StructuralMerge =>
    file ? { status: 'resolved', file } : { status: 'resolved' };
  if (sameContent(ours, theirs)) return resolved(ours);
  if (sameContent(base, ours)) return resolved(theirs);
  if (sameContent(base, theirs)) return resolved(ours);
  if (!base) {
    // One of them is there, and where only one is, the other equals the absent base.
    const conflict = {
      type: 'add-add',
      path,
      ours: ours!.content,
      theirs: theirs!.content,
    } as const;
    return { status: 'conflicted', conflict };
  }
  if (ours && theirs) return { status: 'both-modified', base, ours, theirs };
  const conflict = {
    type: 'modify-delete',
    path,
    modifiedBy: ours ? 'ours' : 'theirs',
    base: base.content,
    modified: (ours ?? theirs)!.content,
  } as const;
  return { status: 'conflicted', conflict };
}

/** A path whose content both sides changed, each in its way. */
export function mergeChangedFile(
  path: string,
  sides: Sides<Uint8Array>,
  { parameters, prefer }: MergeOptions = {},
): FileMerge<MergeConflict> {
  if (isAtOrBelow(path, parameterRecordsFolder)) {
    return mergeParameterRecord(path, sides, {
      ...(parameters && { codec: parameters }),
      ...(prefer && { prefer }),
    });
  }
  const [base, ours, theirs] = [sides.base, sides.ours, sides.theirs].map(decodeText);
  if (base === undefined || ours === undefined || theirs === undefined) {
    return { status: 'conflicted', conflict: { type: 'binary', path, ...sides } };
  }
  const texts = { base, ours, theirs };
  const merge = mergeText(texts, prefer);
  return merge.status === 'merged'
    ? { status: 'merged', content: new TextEncoder().encode(merge.text) }
    : { status: 'conflicted', conflict: { type: 'text', path, reason: merge.reason, ...texts } };
}

function binaryConflict(path: string, sides: Sides<RevisionFile>): FileMerge<MergeConflict> {
  return { status: 'conflicted', conflict: { type: 'binary', path, ...contentsOf(sides) } };
}

function withMode(path: string, file: RevisionFile, sides: Sides<MaybeFile>): MergedFile {
  const [base, ours, theirs] = [sides.base?.mode, sides.ours?.mode, sides.theirs?.mode];
  const mode = mergedMode(base, ours, theirs);
  if (!mode) return { status: 'conflicted', conflict: { type: 'mode', path, ours, theirs } };
  // The record itself where it can stay, with all that is known of it.
  return { status: 'merged', file: file.mode === mode ? file : { ...file, mode } };
}

/** The file's mode, or nothing where both sides changed it, each in its way. */
function mergedMode(
  base: FileMode | undefined,
  ours: FileMode | undefined,
  theirs: FileMode | undefined,
): FileMode | undefined {
  if (ours === theirs || base === theirs) return ours;
  return base === ours ? theirs : undefined;
}

export interface PrefixCollision {
  readonly conflict: Extract<MergeConflict, { readonly type: 'file-directory' }>;
  /** The file, and all paths below the folder of its name. */
  readonly paths: readonly string[];
}

/** Files of one side that are folders of the other. */
export function prefixCollisions(
  merged: ImmutableRevisionTree,
  conflicts: ReadonlyMap<string, MergeConflict>,
  ours: ImmutableRevisionTree,
): PrefixCollision[] {
  const paths = new Set(conflicts.keys());
  for (const { path } of merged.entries()) paths.add(path);
  for (const [path] of merged.others()) paths.add(path);
  const found = new Map<string, { conflict: PrefixCollision['conflict']; paths: string[] }>();
  for (const path of [...paths].toSorted(comparePath)) {
    for (let end = path.indexOf('/'); end >= 0; end = path.indexOf('/', end + 1)) {
      const file = path.slice(0, end);
      if (!paths.has(file)) continue;
      const fileSide = ours.item(file) ? 'ours' : 'theirs';
      const conflict = {
        type: 'file-directory',
        path: file,
        directoryPath: path,
        fileSide,
      } as const;
      found.getOrInsertComputed(file, () => ({ conflict, paths: [file] })).paths.push(path);
    }
  }
  return [...found.values()];
}
