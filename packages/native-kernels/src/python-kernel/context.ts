import type { KernelRuntime } from '@zorlen/runtime';
import { bindNativeKernel } from '../binding/bind.ts';
import type { NativeDeployment } from '../contract.ts';
import type { KernelFailures } from '../kernel/failures.ts';
import type { PythonKernelOptions } from '../kernel/options.ts';
import { createPythonSession, type PythonSession } from '../python/session.ts';
import type { PythonWorkerOptions, PythonWorkerRecord } from '../python/worker-options.ts';
import { createPythonWorkspaceMirror } from '../python/workspace-mirror.ts';
import type { WorkspaceMirror } from '../session/workspace-mirror.ts';
import type { Analysis } from './analysis.ts';

export interface PythonKernelContext {
  readonly session: PythonSession;
  readonly mirror: WorkspaceMirror;
  /** What messages call the kernel, such as "Build123d". */
  readonly displayName: string;
  readonly kernelId: string;
  readonly failures: KernelFailures;
  /** The files that the latest model has read as it ran, which its source may not tell. */
  observedDependencies: readonly string[];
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
    ...facts
  }: Pick<PythonKernelContext, 'displayName' | 'failures'> & {
    readonly worker: PythonWorkerRecord;
    readonly deployment: NativeDeployment<PythonWorkerOptions>;
  },
  options: PythonKernelOptions,
  { logger }: KernelRuntime,
): Promise<PythonKernelContext> {
  const { kernelId } = worker;
  const bound = await bindNativeKernel({ deployment, kernel: kernelId, options });
  const mirror = createPythonWorkspaceMirror({ kernelId });
  const session = createPythonSession({ worker, options: bound.options, mirror, logger });
  return { ...facts, kernelId, session, mirror, observedDependencies: [] };
}
