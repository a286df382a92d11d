import { codeOf, isNotFoundError, mapInLanes } from '@zorlen/core';
import type { FileSystemProvider, SoughtText } from '@zorlen/types';
import { streamChunkSize } from '../../../byte-stream.ts';
import { seemsBinary } from '../../../derived/content-facts.ts';
import { textFilter } from '../../../derived/text-filter.ts';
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
  readonly searchSmallFiles?: FileSystemProvider['searchSmallFiles'] | undefined;
  /** Hears of each file that is skipped for its size. */
  readonly onOversized?: ((path: string) => void) | undefined;
}

export interface FileSearch extends LongCall {
  readonly files: readonly ListedFile[];
  readonly matcher: LineMatcher;
  /** A text without which no file matches. */
  readonly required: SoughtText | undefined;
  /** Larger files are skipped. */
  readonly maxFileBytes: number;
  /** Once there are so many matches, the other files are left unread. */
  readonly limit: number;
}

type Contents = ReadonlyMap<string, Uint8Array>;

/** The files of one batch: enough that the way to the files matters little, and few enough to hold. */
const BATCH_FILES = 100;
/** As many as keep the threads busy that read them, while others are searched. */
const BATCHES_AT_ONCE = 6;

/** Searches files side by side, the small ones first, and tells the matches in the order of the files. */
export async function searchFiles(
  source: SearchSource,
  { files, matcher, required, maxFileBytes, limit, signal, onProgress }: FileSearch,
): Promise<GrepResult> {
  const found = new Map<ListedFile, readonly GrepMatch[]>();
  const counts = { matches: 0, searched: 0, skipped: 0, unread: 0 };
  const progress = new Progress(files.length, onProgress);
  const decoder = new TextDecoder();
  const mayMatch = required ? textFilter(required) : () => true;

  const left: ListedFile[] = [];
  await mapInLanes(batchesOf(files), BATCHES_AT_ONCE, async (batch) => {
    if (passesOver(batch.length)) return;
    const contents = (await findInSmallFiles(batch)) ?? (await readSmallFiles(batch));
    const small = batch.filter(({ path }) => contents.has(path));
    await Promise.all(small.map((file) => search(file, contents.get(file.path))));
  });
  await mapInLanes(left, readManyConcurrency, async (file) => {
    if (!passesOver(1)) await search(file, await readIfWanted(file));
  });
  progress.report();
  return {
    matches: files.flatMap((file) => found.get(file) ?? []).slice(0, limit),
    filesSearched: counts.searched,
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

  /** Only the files that may match come from where they are read. Nothing is answered where they all have to. */
  async function findInSmallFiles(batch: readonly ListedFile[]): Promise<Contents | undefined> {
    const isDecidedThere =
      maxFileBytes >= streamChunkSize && batch.every(({ contentKind }) => !contentKind);
    if (!source.searchSmallFiles || !required || !isDecidedThere) return undefined;
    const paths = batch.map(({ path }) => path);
    const search = await source.searchSmallFiles(paths, required).catch(() => undefined);
    if (!search) return undefined;
    counts.searched += search.texts;
    counts.skipped += search.binaries;
    progress.finish(search.texts + search.binaries, search.bytes);
    const isLeft = new Set(search.left);
    left.push(...batch.filter(({ path }) => isLeft.has(path)));
    return search.found;
  }

  async function readSmallFiles(batch: readonly ListedFile[]): Promise<Contents> {
    const paths = batch.map(({ path }) => path);
    // Where this fails, reading them one by one tells what is wrong.
    const contents = (await source.readSmallFiles?.(paths).catch(() => undefined)) ?? new Map();
    left.push(...batch.filter(({ path }) => !contents.has(path)));
    return contents;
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
      counts.searched += 1;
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
