import { fileNameOf, isAtOrBelow, joinRootedPath, parentPathOf, sameBytes } from '@zorlen/core';
import type { FileMode, FileSystemProvider } from '@zorlen/types';
import {
  ImmutableRevisionTree,
  isFile,
  isLink,
  lyingOf,
  type DeferredContent,
  type LfsPointer,
  type RevisionFile,
  type TreeItem,
} from '../contract/tree.ts';
import type { UnsavedReason } from '../channel/status.ts';
import {
  attributesFileName,
  largeObjectVerdict,
  type AttributesFiles,
} from '../large-objects/attributes.ts';
import { isEditedPointer } from '../large-objects/pointer.ts';
import { attributesIn, largeObjectThresholdBytes } from '../large-objects/policy.ts';
import { sameContent } from '../merge/compare.ts';
import { createHolding, type ContentStore } from './holding.ts';
import {
  createListing,
  settledAfter,
  type FolderDigests,
  type ListedEntry,
  type ListingOptions,
} from './listing.ts';
import { createPace, type Pace } from '../objects/pace.ts';
import { createReader, type Content, type LargeFileRule } from './reader.ts';
import { noteReading, readingOf } from './readings.ts';

export interface CaptureOptions extends ListingOptions {
  /** The modes of files on a disk that keeps none, whatever it says. New files aren't executable there. */
  readonly inheritedMode?: (path: string) => FileMode | undefined;
  /** An earlier capture of the same folder. Files that haven't changed since aren't read again. */
  readonly previous?: ImmutableRevisionTree | undefined;
  /** All that may have changed since the earlier capture. Nothing else is looked at. */
  readonly changedPaths?: readonly string[] | undefined;
  /** What the earlier capture couldn't have. */
  readonly previouslyUnsaved?: ReadonlyMap<string, UnsavedReason> | undefined;
  readonly largeFiles?: LargeFileCapture | undefined;
  /** Hears which files are to be read, before any of them is, and returns those to leave out. When it fails, none is read. */
  readonly beforeReading?: (files: readonly ListedEntry[]) => Promise<ReadonlySet<string>>;
  /** Tells by the attributes of the folder which files aren't to be read. */
  readonly filterFor?: (attributes: AttributesFiles) => ((path: string) => boolean) | undefined;
  /** Without it, files are stored as they lie there. */
  readonly texts?: TextCapture | undefined;
  /** Takes what would be too much to be held in memory. Without it, the tree has the contents of all files. */
  readonly contents?: ContentStore | undefined;
}

/** How a capture gives texts the line ends with which Git would store them. */
export interface TextCapture {
  /** Called once the attributes of the folder are known. Until then, files are stored as they are. */
  readonly begin: (attributes: AttributesFiles) => void;
  readonly stored: (path: string, content: Uint8Array) => Promise<StoredText>;
  /** Git's id of what the head has there, or null if it has nothing. */
  readonly headOid: (path: string) => Promise<string | null>;
}

export interface StoredText extends Pick<RevisionFile, 'content' | 'lineEnds'> {
  /** Set where it depended on what the head has. */
  readonly over?: string | null;
}

/** How a capture keeps large files out of memory. */
export interface LargeFileCapture {
  /**
   * Tells large files by path and size, as the attributes of the folder have it. Asked only when a file could be one.
   */
  readonly ruleFor: (attributes: AttributesFiles) => Promise<LargeFileRule>;
  /** The content of a large file that some revision has as it is. It stays in the history itself. */
  readonly recorded?: (
    file: Pick<ListedEntry, 'path' | 'size'>,
    open: () => AsyncIterable<Uint8Array>,
  ) => Promise<DeferredContent | undefined>;
  readonly store: (open: () => AsyncIterable<Uint8Array>) => Promise<LfsPointer>;
  /** Puts pointers where something else lies until their bytes have come. Some files may be pointers that were edited. */
  readonly recognize?: (
    tree: ImmutableRevisionTree,
    edited: Iterable<string>,
  ) => Promise<ImmutableRevisionTree>;
}

export interface Capture {
  /** In place of a file that can't be read, the earlier one. */
  readonly tree: ImmutableRevisionTree;
  /** By their paths, files and folders that the tree can't have as they are now. */
  readonly unsaved: ReadonlyMap<string, UnsavedReason>;
  /** Folders that were left out, since they are submodules. */
  readonly submodules: ReadonlySet<string>;
  /** The folders that were listed for it. */
  readonly folders: FolderDigests;
}

/** The files and links of a folder as they are on the disk now. No link is followed. */
export async function captureRevisionTree(
  files: FileSystemProvider,
  options: CaptureOptions,
): Promise<ImmutableRevisionTree> {
  return (await captureFolder(files, options)).tree;
}

/** Captures a folder, and tells what of it can't be had. */
export async function captureFolder(
  files: FileSystemProvider,
  options: CaptureOptions,
): Promise<Capture> {
  const { previous = new ImmutableRevisionTree(), changedPaths = [''], exclude } = options;
  const readAt = Date.now();
  const listing = createListing(files, options);
  const changes = new Map<string, TreeItem | undefined>();
  const found: ListedEntry[] = [];
  /** Whether the file would be stored today as it was last time. */
  const isStored = async (known: RevisionFile, path: string): Promise<boolean> => {
    const { storedOver } = readingOf(lyingOf(known)) ?? {};
    return storedOver === undefined || (await options.texts?.headOid(path)) === storedOver;
  };
  const roots = outermost(changedPaths);
  const pace = createPace();
  for (const root of roots) {
    for (const { path } of previous.entries(root)) {
      changes.set(path, undefined);
      await pace();
    }
    for (const [path, other] of previous.others(root)) {
      if (isLink(other)) changes.set(path, undefined);
    }
    for (const entry of exclude(root) ? [] : await listing.entriesAt(root)) {
      await pace();
      const known = previous.item(entry.path);
      const isNamed = entry.path === root;
      if (entry.linkTarget) changes.set(entry.path, linkOf(entry, entry.linkTarget, known, readAt));
      else if (
        isFile(known) &&
        !isNamed &&
        isUnchanged(known, entry) &&
        (await isStored(known, entry.path))
      ) {
        changes.delete(entry.path);
      } else found.push(entry);
    }
  }

  const leftOut = await options.beforeReading?.(found);
  const toRead = leftOut?.size ? found.filter(({ path }) => !leftOut.has(path)) : found;
  const unsaved = new Map<string, UnsavedReason>();
  const refuse = (path: string, reason: UnsavedReason) => {
    unsaved.set(path, reason);
    for (const { path: kept } of previous.entries(path)) changes.set(kept, previous.file(kept));
  };
  for (const folder of listing.unreadable) refuse(folder, 'unreadable');
  for (const [folder, names] of listing.unnameable) {
    for (const name of names) unsaved.set(joinRootedPath(folder, name), 'name');
  }

  const reader = createReader(files, options);
  const holding = createHolding(previous, options.contents);
  const editedPointers = new Set<string>();
  let isTracked: (path: string) => boolean | undefined = () => false;
  const take = async (file: ListedEntry, read: Content) => {
    const { path, size, mtimeMs, ctimeMs = mtimeMs } = file;
    const mode = await reader.modeOf(file);
    const known = lyingOf(previous.file(path));
    if (isEditedPointer(read.content)) editedPointers.add(path);
    const isText = !read.largeObject && !read.deferred && isTracked(path) !== true;
    const { over, ...text }: StoredText =
      (isText && (await options.texts?.stored(path, read.content))) || read;
    const held = await holding.hold(path, text, known, isTracked);
    // What is known of the earlier record, such as its id, holds for the same bytes too. A pointer that lay there is none of
    // the bytes that it names.
    const isSame =
      known?.mode === mode &&
      known.largeObject?.oid === held.largeObject?.oid &&
      known.lineEnds === held.lineEnds &&
      sameContent(known, held);
    const record = isSame ? known : Object.freeze({ ...held, mode });
    const storedOver = over !== undefined && { storedOver: over };
    noteReading(record, { size, mtimeMs, ctimeMs, readAt, ...storedOver });
    changes.set(path, record);
  };
  // The attributes say which of the others are large objects.
  const isAttributes = ({ path }: ListedEntry) => fileNameOf(path) === attributesFileName;
  await reader.readAll(toRead.filter(isAttributes), take, refuse);
  const attributes = attributesIn(await treeWith(previous, changes, pace));
  isTracked = largeObjectVerdict(attributes, options.contents);
  const isFiltered = options.filterFor?.(attributes);
  options.texts?.begin(attributes);
  const isWithPairs = (file: ListedEntry) => attributes.get(file.path)?.includes('\r\n');
  await reader.readAll(toRead.filter(isWithPairs), take, refuse);
  const others = toRead.filter((file) => !isAttributes(file));
  if (others.length < toRead.length) {
    others.push(...untrackedSince(previous, isTracked).filter(({ path }) => !changes.has(path)));
  }
  if (isFiltered) {
    const known = Array.from(previous.entries(), ({ path }) => path);
    const isThere = (path: string) => !changes.has(path) || changes.get(path) !== undefined;
    for (const path of [...known.filter(isThere), ...others.map((file) => file.path)]) {
      if (!isFiltered(path)) continue;
      changes.set(path, undefined);
      unsaved.set(path, 'filter');
    }
  }
  const readable = isFiltered ? others.filter(({ path }) => !isFiltered(path)) : others;
  const isLarge = readable.some(({ size }) => size > largeObjectThresholdBytes)
    ? await options.largeFiles?.ruleFor(attributes)
    : undefined;
  await reader.readAll(readable, take, refuse, isLarge).finally(holding.end);

  for (const [path, reason] of options.previouslyUnsaved ?? []) {
    const wasLookedAt =
      roots.some((root) => isAtOrBelow(path, root)) || listing.unnameable.has(parentPathOf(path));
    if (!wasLookedAt) unsaved.set(path, reason);
  }
  const { submodules, folders } = listing;
  const captured = await treeWith(previous, changes, pace);
  const tree = (await options.largeFiles?.recognize?.(captured, editedPointers)) ?? captured;
  return { tree, unsaved, submodules, folders };
}

/** Large objects that no line of the attributes names any more. Nobody has touched their files. */
function untrackedSince(
  previous: ImmutableRevisionTree,
  isTracked: (path: string) => boolean | undefined,
): ListedEntry[] {
  return Array.from(previous.entries()).flatMap(({ path, largeObject }) => {
    const reading = largeObject && isTracked(path) !== true && readingOf(previous.file(path)!);
    return reading ? [{ ...reading, path }] : [];
  });
}

function linkOf(
  { size, mtimeMs, ctimeMs = mtimeMs }: ListedEntry,
  content: Uint8Array,
  known: TreeItem | undefined,
  readAt: number,
): TreeItem {
  const isSame = isLink(known) && sameBytes(known.content, content);
  const link = isSame ? known : Object.freeze({ mode: '120000', content } as const);
  noteReading(link, { size, mtimeMs, ctimeMs, readAt });
  return link;
}

/** The earlier tree itself when nothing has changed. */
async function treeWith(
  previous: ImmutableRevisionTree,
  changes: ReadonlyMap<string, TreeItem | undefined>,
  pace: Pace,
): Promise<ImmutableRevisionTree> {
  const real: [string, TreeItem | undefined][] = [];
  for (const [path, item] of changes) {
    if (item !== previous.item(path)) real.push([path, item]);
    await pace();
  }
  let tree = previous;
  for (let start = 0; start < real.length; start += changedAtOnce) {
    tree = tree.with(new Map(real.slice(start, start + changedAtOnce)));
    await pace();
  }
  return tree;
}

/** Each time, the folders with changes are copied. */
const changedAtOnce = 5000;

/** Leaves out the paths that lie below others. */
function outermost(paths: readonly string[]): string[] {
  const roots = new Set(paths);
  return [...roots].filter((path) => {
    for (let folder = path; folder !== '';) {
      folder = parentPathOf(folder);
      if (roots.has(folder)) return false;
    }
    return true;
  });
}

/** Whether the file is as it was read. */
export function isUnchanged(
  known: RevisionFile,
  { size, mtimeMs, ctimeMs = mtimeMs }: Pick<ListedEntry, 'size' | 'mtimeMs' | 'ctimeMs'>,
): boolean {
  const reading = readingOf(lyingOf(known));
  return (
    reading?.size === size &&
    reading.mtimeMs === mtimeMs &&
    reading.ctimeMs === ctimeMs &&
    reading.readAt - Math.max(mtimeMs, ctimeMs) > settledAfter
  );
}
