import { mapInLanes, sha256Hex } from '@zorlen/core';
import type { SourceRevision } from '../../contracts/results.ts';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';
import type { WorkerState } from '../state.ts';
import { applyObservedRevisions, supersedeBundles } from './invalidation.ts';
import type { FileHashes } from './source-caches.ts';

/** Knows which contents the worker works with, and whether they are still those on disk. */
export interface SourceRevisions {
  /** The hashes of files as they were read or missed, or else as they are now. */
  hashesOf(paths: readonly string[], missed?: readonly string[]): Promise<FileHashes>;
  /**
   * Runs before a kernel works: then whatever is kept agrees with the disk. Who trusts the watch leaves out what
   * it is silent about, and has to reckon with a change that is heard of a moment later. Gives what had changed.
   */
  revalidateRetainedFiles(options?: { readonly trustsWatch?: boolean }): Promise<readonly string[]>;
  /** Whether what is built from now on is built from the same sources. */
  pinnedSourceStillMatches(revision: SourceRevision): Promise<boolean>;
}

/** Beyond this, files that no open document uses are read again rather than compared each time. */
const mostRetainedFiles = 1000;

export function createSourceRevisions(
  { sources, documents }: Pick<WorkerState, 'sources' | 'documents'>,
  filesystem: WorkerFileSystem,
): SourceRevisions {
  const { fileHashCache, fileContentCache, confirmedPaths } = sources;

  const hashesOf: SourceRevisions['hashesOf'] = async (paths, missed = []) => {
    for (const path of missed) {
      if (fileHashCache.has(path)) continue;
      fileHashCache.set(path, 'missing');
      confirmedPaths.delete(path); // it may have come since
    }
    const unread = paths.filter((path) => !fileHashCache.has(path));
    const found = await currentHashes(filesystem, unread);
    for (const [path, hash] of found) fileHashCache.set(path, hash);
    return new Map(paths.map((path) => [path, fileHashCache.get(path)!]));
  };

  const revalidateRetainedFiles: SourceRevisions['revalidateRetainedFiles'] = async ({
    trustsWatch = false,
  } = {}) => {
    forgetUnusedFiles();
    const retained = [...fileHashCache.keys()];
    const unsure = trustsWatch ? retained.filter((path) => !confirmedPaths.has(path)) : retained;
    // Marked before they are read: whatever is heard from now on takes the mark away again.
    for (const path of unsure) if (sources.watchedPaths.has(path)) confirmedPaths.add(path);
    const current = await currentHashes(filesystem, unsure);
    const changed = [...current].filter(([path, hash]) => fileHashCache.get(path) !== hash);
    applyObservedRevisions(sources, new Map(changed.map(([path, hash]) => [path, { hash }])));
    return changed.map(([path]) => path);
  };

  const forgetUnusedFiles = (): void => {
    if (fileHashCache.size > mostRetainedFiles) {
      const used = new Set(
        [...documents.values()].flatMap(({ watchPaths }) => [...watchPaths.keys()]),
      );
      for (const path of fileHashCache.keys()) if (!used.has(path)) fileHashCache.delete(path);
    }
    for (const path of fileContentCache.keys()) {
      if (!fileHashCache.has(path)) fileContentCache.delete(path);
    }
    supersedeBundles(sources, (path) => !fileHashCache.has(path));
  };

  return {
    hashesOf,
    revalidateRetainedFiles,
    async pinnedSourceStillMatches({ files }) {
      await revalidateRetainedFiles();
      const current = await hashesOf(Object.keys(files));
      return Object.entries(files).every(([path, recorded]) => {
        const hash = current.get(path)!;
        return recorded === (hash === 'missing' ? hash : `sha256:${hash}`);
      });
    },
  };
}

export async function currentHashes(
  filesystem: WorkerFileSystem,
  paths: readonly string[],
): Promise<FileHashes> {
  if (paths.length === 0) return new Map();
  const { hashFiles } = filesystem;
  try {
    if (hashFiles) return new Map(Object.entries(await hashFiles(paths)));
  } catch {
    // One path that can't be hashed, such as a folder, fails them all.
  }
  const hashes = await mapInLanes(paths, readLanes, async (path) => {
    try {
      if (hashFiles) return (await hashFiles([path]))[path]!;
      return sha256Hex(await filesystem.readFile(path));
    } catch {
      return 'missing'; // no model can be built from it either
    }
  });
  return new Map(paths.map((path, index) => [path, hashes[index]!]));
}

const readLanes = 8;
