import { codeOf, isNotFoundError, mapInLanes } from '@zorlen/core';
import type { FileSystemProvider } from '@zorlen/types';
import { seemsBinary } from '../../../derived/content-facts.ts';
import type { GrepMatch, GrepResult, LongCall } from '../../calls.ts';
import type { ReadFile } from '../host-reads.ts';
import type { ListedFile } from '../index-rows.ts';
import { Progress } from '../progress.ts';
import { readManyConcurrency } from '../reported-lanes.ts';
import type { LineMatcher } from './line-matcher.ts';

export interface SearchSource {
  readonly read: ReadFile;
  /** This is asked only where the sizes of files aren't known. */
  readonly stat?: FileSystemProvider['stat'] | undefined;
  readonly readSmallFiles?: FileSystemProvider['readSmallFiles'] | undefined;
  /** Hears of each file that is skipped for its size. */
  readonly onOversized?: ((path: string) => void) | undefined;
}

export interface FileSearch extends LongCall {
  readonly files: readonly ListedFile[];
  readonly matcher: LineMatcher;
  /** Spares files the matcher. */
  readonly mayMatch: (bytes: Uint8Array) => boolean;
  /** Larger files are skipped. */
  readonly maxFileBytes: number;
  /** Once there are so many matches, the other files are left unread. */
  readonly limit: number;
}

/** The files of one batch: enough that the way to the files matters little, and few enough to hold. */
const BATCH_FILES = 100;
/** Some batches are read while others are searched. */
const BATCHES_AT_ONCE = 3;

/** Searches files side by side, the small ones first, and tells the matches in the order of the files. */
export async function searchFiles(
  source: SearchSource,
  { files, matcher, mayMatch, maxFileBytes, limit, signal, onProgress }: FileSearch,
): Promise<GrepResult> {
  const found = new Map<ListedFile, readonly GrepMatch[]>();
  const counts = { matches: 0, skipped: 0, unread: 0 };
  const progress = new Progress(files.length, onProgress);
  const decoder = new TextDecoder();

  const left: ListedFile[] = [];
  await mapInLanes(batchesOf(files), BATCHES_AT_ONCE, async (batch) => {
    if (passesOver(batch.length)) return;
    const contents = await readSmallFiles(batch.map(({ path }) => path));
    left.push(...batch.filter(({ path }) => !contents.has(path)));
    const small = batch.filter(({ path }) => contents.has(path));
    await Promise.all(small.map((file) => search(file, contents.get(file.path))));
  });
  await mapInLanes(left, readManyConcurrency, async (file) => {
    if (!passesOver(1)) await search(file, await readIfWanted(file));
  });
  progress.report();
  return {
    matches: files.flatMap((file) => found.get(file) ?? []).slice(0, limit),
    filesSearched: found.size,
    filesSkipped: counts.skipped,
    truncated: counts.matches > limit || counts.unread > 0,
  };

  /** Passes over the next files when there are enough matches. */
  function passesOver(next: number): boolean {
    signal?.throwIfAborted();
    if (counts.matches < limit) return false;
    counts.unread += next;
    progress.finish(next, 0);
    return true;
  }

  async function readSmallFiles(paths: string[]): Promise<ReadonlyMap<string, Uint8Array>> {
    try {
      return (await source.readSmallFiles?.(paths)) ?? new Map();
    } catch {
      return new Map(); // reading them one by one tells what is wrong
    }
  }

  /** Gives nothing for what is no file any more, or only a pipe or a socket. */
  async function readIfWanted({ path, size }: ListedFile): Promise<Uint8Array | undefined> {
    try {
      const bytes = size ?? (await source.stat?.(path))?.size ?? 0;
      if (bytes <= maxFileBytes) return await source.read(path);
      source.onOversized?.(path);
      return undefined;
    } catch (error) {
      if (isNotFoundError(error) || codeOf(error) === 'EOPNOTSUPP') return undefined;
      throw error;
    }
  }

  async function search(file: ListedFile, bytes: Uint8Array | undefined): Promise<void> {
    if (bytes && bytes.length <= maxFileBytes && isText(file, bytes)) {
      const matches = mayMatch(bytes) ? await matcher.match(file.path, decoder.decode(bytes)) : [];
      found.set(file, matches);
      counts.matches += matches.length;
    } else {
      counts.skipped += 1;
    }
    progress.finish(1, bytes?.length ?? 0);
  }
}

function isText({ contentKind }: ListedFile, bytes: Uint8Array): boolean {
  return contentKind === 'text' || !seemsBinary(bytes);
}

function batchesOf(files: readonly ListedFile[]): ListedFile[][] {
  const count = Math.ceil(files.length / BATCH_FILES);
  return Array.from({ length: count }, (_, index) =>
    files.slice(index * BATCH_FILES, (index + 1) * BATCH_FILES),
  );
}
