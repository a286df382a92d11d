import { mapInLanes, sha256Hex } from '@zorlen/core';
import type { SourceRevision } from '../../contracts/results.ts';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';
import type { WorkerState } from '../state.ts';
import { applyObservedRevisions, supersedeBundles } from './invalidation.ts';

/** Knows which contents the worker works with, and whether they are still those on disk. */
export interface SourceRevisions {
  /** Of what was read, else of what is there now. */
  hashesOf(paths: readonly string[]): Promise<FileHashes>;
  /** Runs before a kernel works: then whatever is kept agrees with the disk. */
  revalidateRetainedFiles(): Promise<void>;
  /** Then what is built from now on is built from the same sources. */
  pinnedSourceStillMatches(revision: SourceRevision): Promise<boolean>;
}

/** By path: the lower-case hexadecimal SHA-256, or "missing". */
export type FileHashes = ReadonlyMap<string, string>;

/** Beyond this, files that no open document uses are read again rather than compared each time. */
const mostRetainedFiles = 1000;

export function createSourceRevisions(
  { sources, documents }: Pick<WorkerState, 'sources' | 'documents'>,
  filesystem: WorkerFileSystem,
): SourceRevisions {
  const { fileHashCache, fileContentCache } = sources;

  const hashesOf = async (paths: readonly string[]): Promise<FileHashes> => {
    const unknown = paths.filter((path) => !fileHashCache.has(path));
    const unread = unknown.filter((path) => !fileContentCache.has(path));
    const found = await currentHashes(filesystem, unread);
    for (const path of unknown) {
      const content = fileContentCache.get(path);
      fileHashCache.set(path, content ? sha256Hex(content) : found.get(path)!);
    }
    return new Map(paths.map((path) => [path, fileHashCache.get(path)!]));
  };

  const revalidateRetainedFiles = async (): Promise<void> => {
    if (fileHashCache.size > mostRetainedFiles) {
      const used = new Set([...documents.values()].flatMap(({ watchPaths }) => [...watchPaths]));
      for (const path of fileHashCache.keys()) if (!used.has(path)) fileHashCache.delete(path);
    }
    // What was read without being named by a hash can't be compared.
    for (const path of fileContentCache.keys()) {
      if (!fileHashCache.has(path)) fileContentCache.delete(path);
    }
    supersedeBundles(sources, (path) => !fileHashCache.has(path));

    const current = await currentHashes(filesystem, [...fileHashCache.keys()]);
    const changed = [...current].filter(([path, hash]) => fileHashCache.get(path) !== hash);
    applyObservedRevisions(sources, new Map(changed.map(([path, hash]) => [path, { hash }])));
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
  try {
    const hashes = await filesystem.hashFiles?.(paths);
    if (hashes) return new Map(Object.entries(hashes));
  } catch {
    // One path that can't be hashed, such as a folder, fails them all.
  }
  const hashes = await mapInLanes(paths, readLanes, async (path) => {
    try {
      return sha256Hex(await filesystem.readFile(path));
    } catch {
      return 'missing'; // no model can be built from it either
    }
  });
  return new Map(paths.map((path, index) => [path, hashes[index]!]));
}

const readLanes = 8;
