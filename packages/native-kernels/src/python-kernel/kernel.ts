/*
 * Builds the operations of a Python kernel from its worker, deployment and mesh form. Resolving,
 * describing and evaluating first sync the project's copy, then turn to the worker; rendering and
 * exporting work on a model that the worker already holds, so they check that it still lives. The
 * context carries the session, the mirror and the shared analysis from one operation to the next.
 * Failures become kernel issues, through `withKernelIssues` or, in `describe`, through `issuesOf`.
 */
import { createKernelError, createKernelSuccess, type KernelOperations } from '@zorlen/runtime';
import type { KernelIssue } from '@zorlen/types';
import type { NativeDeployment } from '../contract.ts';
import { createKernelFailures, type KernelFailuresOptions } from '../kernel/failures.ts';
import type { PythonKernelOptions } from '../kernel/options.ts';
import type { PythonWorkerOptions, PythonWorkerRecord } from '../python/worker-options.ts';
import { analyzeModel } from './analysis.ts';
import { createContext, isLive, syncProject, type PythonKernelContext } from './context.ts';
import {
  evaluateModel,
  releaseModel,
  type PythonModelFacts,
  type PythonModelHandle,
} from './evaluation.ts';
import { exportModel, renderModel, type PythonMeshForm } from './presentation.ts';
import { keepModel, restoreModel } from './snapshot.ts';

export interface PythonKernelFacts extends Pick<KernelFailuresOptions, 'KernelError'> {
  readonly worker: PythonWorkerRecord;
  readonly deployment: NativeDeployment<PythonWorkerOptions>;
  /** What messages call the kernel, such as "Build123d". */
  readonly displayName: string;
  readonly meshes: PythonMeshForm;
  /** Tells what is odd about a model that is shown or exported. It throws the kernel's error for one that is faulty. */
  checkModel?(model: PythonModelFacts): readonly KernelIssue[];
  /** The worker can write a model to a file, and read it again. */
  readonly keepsModels?: boolean;
}

export type PythonKernelOperations = KernelOperations<
  PythonKernelContext,
  PythonModelHandle,
  PythonKernelOptions | undefined
>;

/** The operations of a kernel whose models are Python scripts. */
export function definePythonKernel({
  worker,
  deployment,
  displayName,
  KernelError,
  meshes,
  checkModel = () => [],
  keepsModels = false,
}: PythonKernelFacts): PythonKernelOperations {
  const { kernelId } = worker;
  const failures = createKernelFailures({ kernelId, KernelError, workerName: 'python' });
  const { withKernelIssues, issuesOf } = failures;

  // A handle is good for the worker that built it. Once that worker is gone, its `handleId` names
  // no model, even if a new worker runs, so a stale handle is refused before any request.
  const assertLive = (handle: PythonModelHandle, context: PythonKernelContext) => {
    if (isLive(handle, context)) return;
    const message = `${displayName} native handle is stale.`;
    throw new KernelError([{ message, code: 'RUNTIME', type: 'runtime', severity: 'error' }]);
  };

  return {
    initialize: (options = {}, runtime) => createContext({ worker, deployment }, options, runtime),

    async resolve({ entryPath }, runtime, context) {
      await syncProject(runtime, context);
      const analyze = async () => {
        const { resolved, unresolved } = await analyzeModel(entryPath, runtime, context);
        // The digests of the worker's programs go along with the files, so that a model's
        // dependencies also name what builds it.
        return { resolved, unresolved, implementationAssets: context.implementationAssets };
      };
      return withKernelIssues(runtime.signal, analyze, entryPath);
    },

    async describe({ entryPath }, runtime, context) {
      await syncProject(runtime, context);
      try {
        const { declaration } = await analyzeModel(entryPath, runtime, context);
        if (declaration) return createKernelSuccess({ parameters: declaration });
        // Thrown inside the `try` on purpose: the `catch` below turns it into an issue of the
        // entry file.
        throw new Error(`${displayName} analyzer omitted its parameter declaration.`);
      } catch (error) {
        // A cancelled operation must throw and not come back as a fault of the model, so the
        // signal is checked before the error is translated.
        runtime.signal.throwIfAborted();
        return createKernelError(issuesOf(error, entryPath));
      }
    },

    async evaluate(request, runtime, context) {
      await syncProject(runtime, context);
      const evaluate = () => evaluateModel(request, runtime, context);
      return withKernelIssues(runtime.signal, evaluate, request.entryPath);
    },

    render: (request, runtime, context) =>
      withKernelIssues(runtime.signal, async () => {
        // Runs inside the callback, so that a stale handle's error passes through
        // `withKernelIssues` like others.
        assertLive(request.handle, context);
        // Comes before the meshing, so a model that the check throws for costs the worker no work.
        // Issues that it returns are listed ahead of those of the rendering.
        const issues = checkModel(request.handle);
        const rendered = await renderModel(request, meshes, runtime, context);
        return { ...rendered, issues: [...issues, ...(rendered.issues ?? [])] };
      }),

    export: (request, runtime, context) =>
      withKernelIssues(runtime.signal, async () => {
        assertLive(request.handle, context);
        const issues = checkModel(request.handle);
        const exported = await exportModel(request, meshes, runtime, context);
        return { ...exported, issues: [...issues, ...(exported.issues ?? [])] };
      }),

    ...(keepsModels && { serializeHandle: keepModel, deserializeHandle: restoreModel }),

    isHandleValid: ({ handle }, _runtime, context) => isLive(handle, context),

    async disposeHandle({ handle }, runtime, context) {
      // With its worker gone, the model is gone too, and there is nothing to release.
      if (isLive(handle, context)) await releaseModel(handle, runtime, context);
    },

    async onDispose({ session, mirror }) {
      // The session was created with the mirror, so it ends before the mirror's files are disposed
      // of.
      await session.cleanup();
      await mirror.dispose();
    },

    observedChildResidentBytes: ({ session }) => session.sampleResident(),
  };
}
