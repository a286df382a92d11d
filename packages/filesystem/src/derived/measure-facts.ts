import { mapInLanes } from '@zorlen/core';
import type { FactsOptions, FileSystemProvider, IndexedFacts } from '@zorlen/types';
import { FileSystemError } from '../errors.ts';
import { measureContentFacts } from './content-facts.ts';

const MEASURING_LANES = 8;

/** Finds the content facts of many files where no index knows them. What can't be read as a file gets none. */
export async function measureFacts(
  source: Pick<FileSystemProvider, 'stat' | 'readFile' | 'readFileStream'>,
  paths: readonly string[],
  options: FactsOptions = {},
): Promise<Map<string, IndexedFacts>> {
  const facts = new Map<string, IndexedFacts>();
  await mapInLanes(paths, MEASURING_LANES, async (path) => {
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
