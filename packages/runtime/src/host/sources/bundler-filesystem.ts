import type { FileStat } from '@zorlen/types';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';
import type { OperationLane, SourceCaches } from '../state.ts';
import { readFileBy } from './read-bytes.ts';

/**
 * The project's files as bundlers read them, which ask for the same paths again and again. What exists is
 * looked up once in an operation; contents stay until they change, except for installed packages, which are
 * too much to keep.
 */
export function createBundlerFilesystem(
  filesystem: WorkerFileSystem,
  { fileContentCache }: Pick<SourceCaches, 'fileContentCache'>,
  lane: Pick<OperationLane, 'running'>,
): WorkerFileSystem {
  let probes = emptyProbes();
  const currentProbes = () => {
    const operation = lane.running?.number;
    if (probes.operation !== operation) probes = emptyProbes(operation);
    return probes;
  };

  return {
    ...filesystem,
    readFile: readFileBy(async (path) => {
      const known = fileContentCache.get(path);
      if (known) return known;
      const bytes = await filesystem.readFile(path);
      if (!path.startsWith('node_modules/')) fileContentCache.set(path, bytes);
      return bytes;
    }),
    exists: (path) =>
      currentProbes().exists.getOrInsertComputed(path, () => filesystem.exists(path)),
    stat: (path) => currentProbes().stats.getOrInsertComputed(path, () => filesystem.stat(path)),
  };
}

function emptyProbes(operation?: number) {
  return {
    operation,
    exists: new Map<string, Promise<boolean>>(),
    stats: new Map<string, Promise<FileStat>>(),
  };
}
