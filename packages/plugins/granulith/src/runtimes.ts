import { availableParallelism } from 'node:os';
import type { KernelLogger } from '@zorlen/runtime';
import { startHostThread } from '@zorlen/runtime/kernel-services';
import {
  ThreadedVoxelRuntime,
  VoxelRuntime,
  type RuntimeMemory,
  type VoxelMesher,
} from '@zorlen/voxels';
import type { Artifact, KernelOptions } from './options.ts';

export interface GranulithKernelContext extends KernelOptions {
  /** The runtimes that are started, by the build that they are of. */
  readonly runtimes: Map<Artifact, VoxelMesher>;
  /** What models have made for themselves. */
  readonly authorResources: Set<Pick<VoxelMesher, 'dispose'>>;
}

/** More threads would mostly wait for memory. */
const MOST_THREADS = 8;
/** One processor is left to the window. */
const threads = Math.min(availableParallelism() - 1, MOST_THREADS);

/** Why the runtime can't have threads here. */
export function findThreadObstacle(): string | undefined {
  return threads < 2 ? 'this computer has too few processors' : undefined;
}

export function startRuntime(
  { runtimes }: GranulithKernelContext,
  artifact: Artifact,
): VoxelMesher {
  return runtimes.getOrInsertComputed(artifact, () =>
    artifact === 'serial'
      ? new VoxelRuntime()
      : new ThreadedVoxelRuntime((entry) => startHostThread(entry), threads),
  );
}

/** The next use starts a new runtime, also while this one is still ending. */
export async function recycleRuntime(
  { runtimes }: GranulithKernelContext,
  logger: KernelLogger,
  { artifact, reason }: { readonly artifact: Artifact; readonly reason: string },
): Promise<void> {
  const runtime = runtimes.get(artifact);
  if (!runtime) return;
  runtimes.delete(artifact);
  try {
    await runtime.dispose();
  } catch (error) {
    logger.debug(`Granulith runtime teardown failed: ${String(error)}`);
  }
  logger.debug(`Granulith recycled the ${artifact} runtime: ${reason}`);
}

const WARNING_BYTES = 1024 * 1024 * 1024;

export function logSessionMemory(
  logger: KernelLogger,
  { totalBytes, heapBytes, farBytes }: RuntimeMemory,
  artifact: Artifact,
): void {
  logger.debug(
    `Granulith session memory native=${totalBytes} heap=${heapBytes} far=${farBytes} variant=${artifact}`,
  );
  if (totalBytes <= WARNING_BYTES) return;
  logger.warn(
    `Granulith held ${totalBytes} bytes of native memory on the ${artifact} artifact. Increase voxelSize or shrink the model bounds to lower memory use.`,
    { data: { nativeBytes: totalBytes, heapBytes, farBytes, artifact } },
  );
}

export async function releaseAll({
  runtimes,
  authorResources,
}: GranulithKernelContext): Promise<void> {
  const held = [...runtimes.values(), ...authorResources];
  runtimes.clear();
  authorResources.clear();
  await Promise.all(held.map((resource) => resource.dispose()));
}
