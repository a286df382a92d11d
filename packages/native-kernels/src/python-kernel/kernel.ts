import {
  createKernelError,
  createKernelSuccess,
  type KernelOperations,
  type KernelRuntime,
} from '@zorlen/runtime';
import type { KernelIssue } from '@zorlen/types';
import { z } from 'zod';
import type { NativeDeployment } from '../contract.ts';
import { createKernelFailures, type KernelFailuresOptions } from '../kernel/failures.ts';
import type { PythonKernelOptions } from '../kernel/options.ts';
import type { PythonWorkerOptions, PythonWorkerRecord } from '../python/worker-options.ts';
import { analyzeModel } from './analysis.ts';
import { createContext, type PythonKernelContext } from './context.ts';
import { evaluateModel, type PythonModelHandle } from './evaluation.ts';
import { meshModel, writeModel, type MeshedModel, type PythonMeshRequest } from './worker-files.ts';

type Operations = KernelOperations<
  PythonKernelContext,
  PythonModelHandle,
  PythonKernelOptions | undefined
>;

export interface PythonKernelFacts extends Pick<KernelFailuresOptions, 'KernelError'> {
  readonly worker: PythonWorkerRecord;
  readonly deployment: NativeDeployment<PythonWorkerOptions>;
  /** What messages call the kernel, such as "Build123d". */
  readonly displayName: string;
}

export interface PythonKernel {
  /** All that doesn't depend on the form of the worker's meshes. */
  readonly operations: Omit<Required<Operations>, OwnOperations>;
  /** Renders and exports run in it: it refuses a handle whose worker is gone, and tells failures as issues. */
  withModel<Result>(
    handle: PythonModelHandle,
    runtime: KernelRuntime,
    context: PythonKernelContext,
    work: (model: PythonModel) => Promise<Result>,
  ): Promise<Result>;
}

type OwnOperations =
  | 'render'
  | 'export'
  | 'serializeHandle'
  | 'deserializeHandle'
  | 'observedHeapBytes'
  | 'heapBytes';

/** A model in the memory of its worker. */
export interface PythonModel {
  mesh(request: PythonMeshRequest): Promise<MeshedModel>;
  write(format: 'step'): Promise<Uint8Array>;
}

/** What kernels have in common whose models are Python scripts. */
export function definePythonKernel({
  worker,
  deployment,
  displayName,
  KernelError,
}: PythonKernelFacts): PythonKernel {
  const { kernelId } = worker;
  const failures = createKernelFailures({ kernelId, KernelError, workerName: 'python' });
  const { withKernelIssues, issuesOf } = failures;
  const facts = { worker, deployment, displayName, failures };

  const isLive = (handle: PythonModelHandle, { session }: PythonKernelContext) =>
    session.isHandleGenerationValid(handle.sessionGeneration);

  return {
    operations: {
      initialize: (options = {}, runtime) => createContext(facts, options, runtime),

      async resolve({ entryPath }, runtime, context) {
        await sync(runtime, context);
        const analyze = async () => {
          const { resolved, unresolved } = await analyzeModel(entryPath, runtime, context);
          return { resolved, unresolved };
        };
        return withKernelIssues(runtime.signal, analyze, entryPath);
      },

      async describe({ entryPath }, runtime, context) {
        await sync(runtime, context);
        try {
          const { declaration } = await analyzeModel(entryPath, runtime, context);
          if (declaration) return createKernelSuccess({ parameters: declaration });
          throw new Error(`${displayName} analyzer omitted its parameter declaration.`);
        } catch (error) {
          runtime.signal.throwIfAborted();
          return createKernelError(issuesOf(error, entryPath));
        }
      },

      async evaluate(request, runtime, context) {
        await sync(runtime, context);
        const evaluate = () => evaluateModel(request, runtime, context);
        return withKernelIssues(runtime.signal, evaluate, request.entryPath);
      },

      isHandleValid: ({ handle }, _runtime, context) => isLive(handle, context),

      async disposeHandle({ handle }, { signal }, context) {
        if (!isLive(handle, context)) return;
        const params = { handleId: handle.handleId };
        await context.session.request({ method: 'release', params, schema: z.unknown(), signal });
      },

      async onDispose({ session, mirror }) {
        await session.cleanup();
        await mirror.dispose();
      },

      observedChildResidentBytes: ({ session }) => session.sampleResident(),
    },

    withModel(handle, runtime, context, work) {
      return withKernelIssues(runtime.signal, async () => {
        if (!isLive(handle, context)) {
          const message = `${displayName} native handle is stale.`;
          const issue = { message, code: 'RUNTIME', type: 'runtime', severity: 'error' } as const;
          throw new KernelError([issue satisfies KernelIssue]);
        }
        return work({
          mesh: (request) => meshModel(handle, request, runtime, context),
          write: (format) => writeModel(handle, format, runtime, context),
        });
      });
    },
  };
}

function sync({ filesystem, operationId }: KernelRuntime, { mirror }: PythonKernelContext) {
  return mirror.sync(filesystem, operationId);
}
