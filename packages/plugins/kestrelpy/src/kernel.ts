import type { VertexTransformOptions } from '@zorlen/gltf';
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
import { createExportFile } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { KestrelpyKernelError } from './build-error.ts';
import { kestrelpyNative } from './deployment.ts';
import { readKestrelpyMeshBundle } from './mesh-bundle.ts';
import { convertKestrelpyGeometriesToGltf } from './scene.ts';
import { kestrelpyWorker } from './worker-record.ts';

const { operations, withModel } = definePythonKernel({
  worker: kestrelpyWorker,
  deployment: kestrelpyNative!, // without one the kernel isn't offered
  displayName: 'Kestrelpy',
  KernelError: KestrelpyKernelError,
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
      includeEdges: needsEdges(content),
    });
    runtime.signal.throwIfAborted();
    const { bytes: glb, issues } = bundleToGltf(bytes, { format: 'glb', content });
    return { content: glb, tessellation, issues };
  });
}

function exportModel(
  { exportId, handle, options, content = {} }: KernelExportRequest<PythonModelHandle>,
  runtime: KernelRuntime,
  context: PythonKernelContext,
): Promise<KernelExportResult> {
  return withModel(handle, runtime, context, async ({ mesh, write }) => {
    if (exportId === 'step') {
      return { files: [createExportFile('step', 'model.step', await write('step'))] };
    }
    const format = exportId === 'gltf' ? 'gltf' : 'glb';
    const { tessellation, ...axes } = options as MeshExportOptions;
    const { bytes } = await mesh({
      tessellation,
      explicitDefaults: occtExplicitTessellationDefaults.export,
      includeEdges: needsEdges(content),
    });
    runtime.signal.throwIfAborted();
    const { bytes: file, issues } = bundleToGltf(bytes, { ...axes, format, content });
    return { files: [createExportFile(format, `model.${format}`, file)], issues };
  });
}

/** The topology names edges also where no lines are drawn. */
function needsEdges({ includeEdges, includeTopology }: RuntimeContent): boolean {
  return includeEdges === true || includeTopology === true;
}

interface BundlePresentation extends VertexTransformOptions {
  readonly format: 'glb' | 'gltf';
  readonly content: RuntimeContent;
}

function bundleToGltf(
  bundle: Uint8Array<ArrayBuffer>,
  { content, ...presentation }: BundlePresentation,
): { readonly bytes: Uint8Array; readonly issues: readonly KernelIssue[] } {
  const issues: KernelIssue[] = [];
  const bytes = convertKestrelpyGeometriesToGltf({
    ...readKestrelpyMeshBundle(bundle),
    ...presentation,
    includeEdges: content.includeEdges === true,
    includeQivTopology: content.includeTopology === true,
    onIssues: (found) => issues.push(...found),
  });
  return { bytes, issues };
}
