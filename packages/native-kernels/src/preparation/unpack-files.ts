/*
 * Acquires dependency files and unpacks them under one root, several at a time, while it reports
 * each file's phases and bytes to the attempt's progress. Large and small files run in separate
 * lanes that share one abort signal.
 */
import { acquireDependencyFile } from '../acquisition/acquire.ts';
import type { AcquisitionContext } from '../acquisition/context.ts';
import { runAll } from '../acquisition/run-all.ts';
import { unpackDependencyFile } from '../acquisition/unpack.ts';
import type { DependencyFile, InstalledFile } from '../contract.ts';
import type { AttemptProgress } from './progress.ts';

const LARGE_BYTES = 100 * 1000 * 1000;
// An archive is held in memory as a whole, packed and unpacked.
const LARGE_AT_ONCE = 2;
const SMALL_AT_ONCE = 6;

export type AcquisitionSources = Omit<AcquisitionContext, 'signal' | 'onPhase' | 'onBytes'>;

interface UnpackedFiles {
  readonly files: readonly DependencyFile[];
  readonly root: string;
  readonly sources: AcquisitionSources;
  readonly progress: AttemptProgress;
  readonly signal: AbortSignal;
}

/** Gets files and unpacks them into a folder. Answers the rows of all that was written, in the order of the files. */
export async function unpackFiles({
  files,
  root,
  sources,
  progress,
  signal,
}: UnpackedFiles): Promise<InstalledFile[]> {
  const rows = new Map<DependencyFile, InstalledFile[]>();
  const unpack = async (file: DependencyFile, own: AbortSignal): Promise<void> => {
    const { bytes } = await acquireDependencyFile(file, {
      ...sources,
      signal: own,
      onPhase: (phase) => progress.enter(phase, file),
      onBytes: (count) => progress.receive(file, count),
    });
    progress.complete(file);
    progress.enter('unpacking', file);
    const unpacked = { dependencyFile: file, bytes, root, signal: own };
    rows.set(file, await unpackDependencyFile(unpacked));
  };
  // The limit is itself the group's key, so equal limits would merge the lanes. A file of exactly
  // 100,000,000 bytes is still small. Both lanes run at once, which allows up to 2 + 6 = 8 files
  // in work.
  const lanes = Map.groupBy(files, ({ byteLength }) =>
    byteLength > LARGE_BYTES ? LARGE_AT_ONCE : SMALL_AT_ONCE,
  );
  await runAll([...lanes], { limit: lanes.size, signal }, ([limit, group], shared) =>
    runAll(group, { limit, signal: shared }, unpack),
  );
  // Files finish in any order, so their rows are put back into the order of `files` here.
  return files.flatMap((file) => rows.get(file)!);
}
