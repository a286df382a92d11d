import { mapInLanes } from '@zorlen/core';
import type { FactsOptions, FileSystemProvider, IndexedFacts } from '@zorlen/types';
import { isNotFoundError } from '../errors.ts';
import { measureContentFacts } from './content-facts.ts';

const MEASURING_LANES = 8;

/** Finds the content facts of many files where no index knows them. What is no file gets none. */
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
      if (!isNotFoundError(error)) throw error;
    }
  });
  return facts;
}
