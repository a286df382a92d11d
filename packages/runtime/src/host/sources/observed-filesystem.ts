import { assertRootedPath, CodedError, isNotFoundError, sha256Hex } from '@zorlen/core';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';
import type { OperationLane } from '../lane/lane.ts';
import { applyObservedRevisions } from './invalidation.ts';
import { isUnreadable, readFileBy } from './read-bytes.ts';
import type { SourceCaches } from './source-caches.ts';

/**
 * The project's files as models are made from them. What is read is known by its hash from then on, and noted for
 * the operation that reads it.
 */
export function createObservedFilesystem(
  filesystem: WorkerFileSystem,
  sources: SourceCaches,
  lane: Pick<OperationLane, 'running'>,
): WorkerFileSystem {
  const note = (path: string): string => {
    const rooted = assertRootedPath(path);
    lane.running?.readPaths.add(rooted);
    return rooted;
  };
  /** Tells whether something else was known of the file. */
  const keep = (path: string, hash: string): boolean => {
    const known = sources.fileHashCache.get(path);
    if (known === undefined) sources.fileHashCache.set(path, hash);
    if (known === undefined || known === hash) return false;
    applyObservedRevisions(sources, new Map([[path, { hash }]]));
    return true;
  };
  /** A file that has changed while the operation runs has it begin anew. */
  const observe = (path: string, hash: string): void => {
    if (keep(path, hash)) lane.running?.changedPaths.add(path);
  };

  const { bundleSources } = filesystem;
  return {
    ...filesystem,
    ...(bundleSources && {
      async bundleSources(request, signal) {
        const bundle = await bundleSources(request, signal);
        for (const [path, hash] of Object.entries(bundle?.hashes ?? {})) observe(note(path), hash);
        return bundle;
      },
    }),
    readFile: readFileBy(async (path) => {
      const rooted = note(path);
      try {
        const bytes = await filesystem.readFile(rooted);
        observe(rooted, sha256Hex(bytes));
        return bytes;
      } catch (error) {
        if (isUnreadable(error)) keep(rooted, 'missing');
        else observe(rooted, 'missing');
        throw isNotFoundError(error) ? tellMissing(rooted, error) : error;
      }
    }),
    async readMany(paths) {
      const rooted = paths.map(note);
      const files = await filesystem.readMany(rooted);
      for (const [index, path] of rooted.entries()) {
        const bytes = files[index];
        observe(path, bytes ? sha256Hex(bytes) : 'missing');
      }
      return files;
    },
    async exists(path) {
      const rooted = note(path);
      const exists = await filesystem.exists(rooted);
      if (!exists) observe(rooted, 'missing');
      return exists;
    },
  };
}

/** Kernels tell people what they were told. */
function tellMissing(path: string, cause: unknown): Error {
  return new CodedError('ENOENT', `The file "${path}" isn't in the project.`, { cause });
}
