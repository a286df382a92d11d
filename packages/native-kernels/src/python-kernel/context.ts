import type { ContentDigest } from '@zorlen/core';
import type { KernelRuntime } from '@zorlen/runtime';
import { bindNativeKernel } from '../binding/bind.ts';
import type { NativeDeployment } from '../contract.ts';
import type { PythonKernelOptions } from '../kernel/options.ts';
import { createPythonSession, type PythonSession } from '../python/session.ts';
import type { PythonWorkerOptions, PythonWorkerRecord } from '../python/worker-options.ts';
import { createPythonWorkspaceMirror } from '../python/workspace-mirror.ts';
import type { WorkspaceMirror } from '../session/workspace-mirror.ts';
import type { Analysis } from './analysis.ts';
import type { ModelRun, PythonModelHandle } from './evaluation.ts';

export interface PythonKernelContext {
  readonly kernelId: string;
  readonly session: PythonSession;
  readonly mirror: WorkspaceMirror;
  /** The programs that build the models, by their digests: another one may build them otherwise. */
  readonly implementationAssets: readonly ContentDigest[];
  /** The files and folders that each model has read or missed, which its source may not tell. */
  readonly observedDependencies: Map<string, readonly string[]>;
  /** Of a model that is asked for once more, now that its files are known. */
  earlierRun?: ModelRun | undefined;
  analysis?: {
    readonly operationId: number;
    readonly key: string;
    readonly result: Promise<Analysis>;
  };
}

/** The Python program starts with the first request. */
export async function createContext(
  {
    worker,
    deployment,
  }: {
    readonly worker: PythonWorkerRecord;
    readonly deployment: NativeDeployment<PythonWorkerOptions>;
  },
  given: PythonKernelOptions,
  { logger }: KernelRuntime,
): Promise<PythonKernelContext> {
  const { kernelId } = worker;
  const { options } = await bindNativeKernel({ deployment, kernel: kernelId, options: given });
  const mirror = createPythonWorkspaceMirror({ kernelId });
  const session = createPythonSession({ worker, options, mirror, logger });
  const { pythonSha256, workerSha256, supportFiles } = options;
  const digests = [pythonSha256, workerSha256, ...supportFiles.map(({ sha256 }) => sha256)];
  return {
    kernelId,
    session,
    mirror,
    implementationAssets: digests.map((digest) => `sha256:${digest}` as const),
    observedDependencies: new Map(),
  };
}

export async function syncProject(
  { filesystem, operationId }: KernelRuntime,
  { mirror }: PythonKernelContext,
): Promise<void> {
  await mirror.sync(filesystem, operationId);
}

/** Whether the worker still lives that has the model. */
export function isLive(
  { sessionGeneration }: PythonModelHandle,
  { session }: PythonKernelContext,
): boolean {
  return session.isHandleGenerationValid(sessionGeneration);
}
