import { fileNameOf, parentPathOf, sameBytes } from '@zorlen/core';
import type { FileMode, FileSystemProvider } from '@zorlen/types';
import { ImmutableRevisionTree, type LfsPointer, type RevisionFile } from '../contract/tree.ts';
import { attributesFileName, type AttributesFiles } from '../large-objects/attributes.ts';
import { attributesIn, largeObjectThresholdBytes } from '../large-objects/policy.ts';
import { createListing, type ListedFile } from './listing.ts';
import { createReader, type LargeFileRule } from './reader.ts';

export interface CaptureOptions {
  /** A path that is left out takes everything below it along. */
  readonly exclude: (path: string) => boolean;
  /** The mode of a file on a disk that keeps none. */
  readonly inheritedMode?: (path: string) => FileMode | undefined;
  /** An earlier capture of the same folder. Files that haven't changed since aren't read again. */
  readonly previous?: ImmutableRevisionTree | undefined;
  /** All that may have changed since the earlier capture. Nothing else is looked at. */
  readonly changedPaths?: readonly string[] | undefined;
  readonly largeFiles?: LargeFileCapture | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** How a capture keeps large files out of memory. */
export interface LargeFileCapture {
  /**
   * Tells large files by path and size, as the attributes of the folder have it. Asked only when a file could be one.
   */
  readonly ruleFor: (attributes: AttributesFiles) => Promise<LargeFileRule>;
  readonly store: (open: () => AsyncIterable<Uint8Array>) => Promise<LfsPointer>;
}

/** What the disk said of a file just before it was read. */
export interface FileReading extends Pick<ListedFile, 'size' | 'mtimeMs' | 'ctimeMs'> {
  /** Milliseconds since 1970. */
  readonly readAt: number;
}

const readings = new WeakMap<RevisionFile, FileReading>();

/** What a capture noted of the file, or nothing when none has read it. */
export function readingOf(file: RevisionFile): FileReading | undefined {
  return readings.get(file);
}

/** The files of a folder as they are on the disk now. */
export async function captureRevisionTree(
  files: FileSystemProvider,
  options: CaptureOptions,
): Promise<ImmutableRevisionTree> {
  const { previous = new ImmutableRevisionTree(), changedPaths = [''], exclude, signal } = options;
  const readAt = Date.now();
  const listing = createListing(files, exclude, signal);
  const changes = new Map<string, RevisionFile | undefined>();
  const toRead: ListedFile[] = [];
  for (const root of outermost(changedPaths)) {
    for (const { path } of previous.entries(root)) changes.set(path, undefined);
    for (const file of exclude(root) ? [] : await listing.filesAt(root)) {
      const known = previous.file(file.path);
      const isNamed = file.path === root;
      if (known && !isNamed && isUnchanged(known, file)) changes.set(file.path, known);
      else toRead.push(file);
    }
  }

  const reader = createReader(files, options);
  const read = async (wanted: readonly ListedFile[], isLarge?: LargeFileRule) => {
    for (const [file, content] of await reader.readAll(wanted, isLarge)) {
      const { path, size, mtimeMs, ctimeMs = mtimeMs } = file;
      const mode = await reader.modeOf(file);
      const known = previous.file(path);
      // What is known of the earlier record, such as its id, holds for the same bytes too.
      const isSame = known?.mode === mode && sameBytes(known.content, content.content);
      const record = isSame ? known : Object.freeze({ ...content, mode });
      readings.set(record, { size, mtimeMs, ctimeMs, readAt });
      changes.set(path, record);
    }
  };
  // The attributes say which of the others are large objects.
  const isAttributes = ({ path }: ListedFile) => fileNameOf(path) === attributesFileName;
  await read(toRead.filter(isAttributes));
  const others = toRead.filter((file) => !isAttributes(file));
  const isLarge = others.some(({ size }) => size > largeObjectThresholdBytes)
    ? await options.largeFiles?.ruleFor(attributesIn(treeWith(previous, changes)))
    : undefined;
  await read(others, isLarge);
  return treeWith(previous, changes);
}

/** The earlier tree itself when nothing has changed. */
function treeWith(
  previous: ImmutableRevisionTree,
  changes: ReadonlyMap<string, RevisionFile | undefined>,
): ImmutableRevisionTree {
  const real = Array.from(changes).filter(([path, file]) => file !== previous.file(path));
  return real.length === 0 ? previous : previous.with(new Map(real));
}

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

/** A file that was read this soon after it was written may have been written again without a new time. */
const settledAfter = 2000; // milliseconds

function isUnchanged(
  known: RevisionFile,
  { size, mtimeMs, ctimeMs = mtimeMs }: ListedFile,
): boolean {
  const reading = readings.get(known);
  return (
    reading?.size === size &&
    reading.mtimeMs === mtimeMs &&
    reading.ctimeMs === ctimeMs &&
    reading.readAt - Math.max(mtimeMs, ctimeMs) > settledAfter
  );
}
