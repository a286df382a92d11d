import { mapInLanes } from '@zorlen/core';
import type { FactsOptions, FileSystemProvider, IndexedFacts } from '@zorlen/types';
import { FileSystemError } from '../errors.ts';
import { getFileContentMetadata, measureContentFacts } from './content-facts.ts';

const MEASURING_LANES = 8;
/** Enough files to read them in one go, and few enough to hold. */
const BATCH_FILES = 50;
const BATCHES_AT_ONCE = 4;

/** Finds the content facts of many files where no index knows them. What can't be read as a file gets none. */
export async function measureFacts(
  source: Pick<FileSystemProvider, 'stat' | 'readFile' | 'readFileStream' | 'readSmallFiles'>,
  paths: readonly string[],
  options: FactsOptions = {},
): Promise<Map<string, IndexedFacts>> {
  const facts = new Map<string, IndexedFacts>();
  if (paths.length >= BATCH_FILES) {
    const starts = paths.keys().filter((index) => index % BATCH_FILES === 0);
    await mapInLanes(Array.from(starts), BATCHES_AT_ONCE, async (start) => {
      options.signal?.throwIfAborted();
      const batch = paths.slice(start, start + BATCH_FILES);
      // Where this fails, looking at them one by one tells which of them have no facts.
      const contents = (await source.readSmallFiles?.(batch).catch(() => undefined)) ?? [];
      for (const [path, bytes] of contents) facts.set(path, getFileContentMetadata(bytes));
    });
  }
  const left = paths.filter((path) => !facts.has(path));
  await mapInLanes(left, MEASURING_LANES, async (path) => {
    options.signal?.throwIfAborted();
    try {
      const { type, size } = await source.stat(path);
      if (type !== 'file') return;
      const measured = await measureContentFacts(source, { path, size }, options);
      if (measured.facts) facts.set(path, measured.facts);
    } catch (error) {
      if (!(error instanceof FileSystemError)) throw error; // the others have theirs all the same
    }
  });
  return facts;
}
