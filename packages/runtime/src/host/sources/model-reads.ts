import { assertRootedPath, codeOf, isNotFoundError, mapInLanes } from '@zorlen/core';
import type { ModelFiles } from '../../contracts/kernel-runtime.ts';
import type { WrittenFile } from '../../contracts/kernel.ts';
import type { KernelFailure } from '../../contracts/results.ts';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';
import type { OperationLane } from '../lane/lane.ts';
import type { SourceCaches } from './source-caches.ts';

/** A model that asks for another name each time would never be done. */
const mostModelReads = 200;

/**
 * Counts the files that a failed run wanted among the model's sources from now on. Tells whether there are new ones:
 * then the run is to be repeated.
 */
export function noteModelReads(
  { modelReads }: Pick<SourceCaches, 'modelReads'>,
  { running }: Pick<OperationLane, 'running'>,
  entryPath: string,
  { wantedFiles = [] }: Pick<KernelFailure, 'wantedFiles'>,
): boolean {
  const known = modelReads.getOrInsertComputed(entryPath, () => new Set());
  const found = new Set(wantedFiles.map(assertRootedPath)).difference(known);
  if (found.size === 0 || known.size + found.size > mostModelReads) return false;
  for (const path of found) known.add(path);
  if (running) running.hasFoundSources = true;
  return true;
}

/** A model that writes a file has stopped reading it. It must not be built again for what it wrote. */
export function forgetModelReads(
  { modelReads }: Pick<SourceCaches, 'modelReads'>,
  entryPath: string,
  written: readonly WrittenFile[],
): void {
  for (const { path } of written) modelReads.get(entryPath)?.delete(path);
}

/** The files in ascending order, so that they name a build whatever the order in which they were found. */
export function modelReadsOf(
  { modelReads }: Pick<SourceCaches, 'modelReads'>,
  entryPath: string,
): readonly string[] {
  return [...(modelReads.get(entryPath) ?? [])].toSorted();
}

export async function readModelFiles(
  filesystem: Pick<WorkerFileSystem, 'readFile'>,
  paths: readonly string[],
): Promise<ModelFiles> {
  const contents = await mapInLanes(paths, readLanes, async (path) => {
    try {
      return await filesystem.readFile(path);
    } catch (error) {
      const isModelsFault = isNotFoundError(error) || codeOf(error) === 'EISDIR';
      if (isModelsFault) return error as Error;
      throw error;
    }
  });
  return new Map(paths.map((path, index) => [path, contents[index]!]));
}

const readLanes = 8;
