import { isPlainRecord } from '@zorlen/core';
import { createEmptyGlb, writeGlb, type VertexTransformOptions } from '@zorlen/gltf';
import { createShapeScene } from '@zorlen/gltf/shape-scene';
import {
  definePythonKernel,
  type PythonKernelContext,
  type PythonModelHandle,
} from '@zorlen/native-kernels/python-kernel';
import { occtExplicitTessellationDefaults } from '@zorlen/opencascade';
import type {
  KernelExportRequest,
  KernelExportResult,
  KernelRenderRequest,
  KernelRenderResult,
  KernelRuntime,
  MeshExportOptions,
  MeshViewOptions,
  RuntimeContent,
} from '@zorlen/runtime';
import { checkAbort, createExportFile } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { Build123dKernelError } from './build-error.ts';
import { build123dNative } from './deployment.ts';
import { kernelId } from './identity.ts';
import { readMeshFile } from './mesh-file.ts';
import { build123dWorker } from './worker-record.ts';

const { operations, withModel } = definePythonKernel({
  worker: build123dWorker,
  deployment: build123dNative!, // without one the kernel isn't offered
  displayName: 'Build123d',
  KernelError: Build123dKernelError,
});

export const {
  initialize,
  resolve,
  describe,
  evaluate,
  isHandleValid,
  disposeHandle,
  onDispose,
  observedChildResidentBytes,
} = operations;
export { exportModel as export };

export function render(
  { handle, options, content = {} }: KernelRenderRequest<PythonModelHandle>,
  runtime: KernelRuntime,
  context: PythonKernelContext,
): Promise<KernelRenderResult> {
  return withModel(handle, runtime, context, async ({ mesh }) => {
    const { bytes, tessellation } = await mesh({
      ...(options as MeshViewOptions),
      explicitDefaults: occtExplicitTessellationDefaults.preview,
      includeEdges: content.includeEdges === true,
    });
    return { content: createGlb(bytes, handle, content), tessellation, issues: [] };
  });
}

function exportModel(
  { exportId, handle, options, content = {} }: KernelExportRequest<PythonModelHandle>,
  runtime: KernelRuntime,
  context: PythonKernelContext,
): Promise<KernelExportResult> {
  return withModel(handle, runtime, context, async ({ mesh, write }) => {
    if (exportId === 'step') {
      return { files: [createExportFile('step', 'assembly.step', await write('step'))] };
    }
    const { tessellation, ...axes } = options as MeshExportOptions;
    const { bytes } = await mesh({
      tessellation,
      explicitDefaults: occtExplicitTessellationDefaults.export,
      includeEdges: content.includeEdges === true,
    });
    const glb = createGlb(bytes, handle, content, axes);
    return { files: [createExportFile('glb', 'model.glb', glb)] };
  });
}

function createGlb(
  meshFile: Uint8Array<ArrayBuffer>,
  { mechanism }: PythonModelHandle,
  { includeEdges = false, includeTopology = false }: RuntimeContent,
  axes: VertexTransformOptions = {},
): Uint8Array {
  const geometries = readMeshFile(meshFile);
  if (geometries.length === 0) return createEmptyGlb();
  const mechanismIssues: KernelIssue[] = [];
  const scene = createShapeScene(geometries, {
    ...axes,
    kernelId,
    includeEdges,
    includeTopology,
    mechanism: isPlainRecord(mechanism) ? mechanism : undefined,
    onIssues: (found) => mechanismIssues.push(...found),
    checkpoint: checkAbort,
  });
  if (mechanismIssues.length > 0) {
    throw new Build123dKernelError(
      mechanismIssues.map((issue) => ({ ...issue, severity: 'error' })),
    );
  }
  return writeGlb(scene);
}
