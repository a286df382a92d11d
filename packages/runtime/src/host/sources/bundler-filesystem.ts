import { isNotFoundError } from '@zorlen/core';
import type { FileStat } from '@zorlen/types';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';
import type { OperationLane } from '../lane/lane.ts';
import { isUnreadable, readFileBy } from './read-bytes.ts';
import type { SourceCaches } from './source-caches.ts';

/** What bundlers looked up, by path. */
export interface FileProbes {
  readonly exists: Map<string, Promise<boolean>>;
  readonly stats: Map<string, Promise<FileStat>>;
}

/**
 * The project's files as bundlers read them, which ask for the same paths again and again. What exists is
 * looked up once in an operation; contents stay until they change, except for installed packages, which are
 * too much to keep.
 */
export function createBundlerFilesystem(
  filesystem: WorkerFileSystem,
  { fileContentCache, fileHashCache, confirmedPaths }: SourceCaches,
  lane: Pick<OperationLane, 'running'>,
): WorkerFileSystem {
  const probes = () => lane.running?.probes ?? noProbes();

  /** Has the build begin anew, with another look at the file. */
  const noteChange = (path: string): void => {
    confirmedPaths.delete(path);
    lane.running?.changedPaths.add(path);
  };

  const wasThere = (path: string): boolean => (fileHashCache.get(path) ?? 'missing') !== 'missing';

  const exists = async (path: string): Promise<boolean> => {
    const isThere = await filesystem.exists(path);
    if (!isThere && wasThere(path)) noteChange(path);
    return isThere;
  };

  const mayBeRead = async (path: string): Promise<boolean> => {
    try {
      await filesystem.readFile(path);
      return true;
    } catch (error) {
      return !isUnreadable(error);
    }
  };

  /** Another file may have taken the place of one that was found. */
  const readFound = async <Found>(path: string, reading: Promise<Found>): Promise<Found> => {
    try {
      return await reading;
    } catch (error) {
      const wasFound = isNotFoundError(error) && (await probes().exists.get(path));
      if (wasFound && !(await filesystem.exists(path))) noteChange(path);
      throw error;
    }
  };

  const { bundleSources } = filesystem;
  return {
    ...filesystem,
    ...(bundleSources && {
      async bundleSources(request, signal) {
        const bundle = await bundleSources(request, signal);
        for (const path of bundle?.unresolvedPaths ?? []) {
          if (wasThere(path) && (await mayBeRead(path))) noteChange(path);
        }
        return bundle;
      },
    }),
    readFile: readFileBy(async (path) => {
      const known = fileContentCache.get(path);
      if (known) return known;
      const bytes = await readFound(path, filesystem.readFile(path));
      if (!path.startsWith('node_modules/')) fileContentCache.set(path, bytes);
      return bytes;
    }),
    exists: (path) => probes().exists.getOrInsertComputed(path, () => exists(path)),
    stat: (path) =>
      probes().stats.getOrInsertComputed(path, () => readFound(path, filesystem.stat(path))),
  };
}

export function noProbes(): FileProbes {
  return { exists: new Map(), stats: new Map() };
}
