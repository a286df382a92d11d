/*
 * Binds the general Python kernel to this worker, its deployment and its error class. A meshed
 * model comes back as a bundle, which is read and turned into glTF here, with the issues found on
 * the way handed on beside the bytes.
 */
import {
  definePythonKernel,
  type MeshPresentation,
  type PresentedMesh,
} from '@zorlen/native-kernels/python-kernel';
import type { KernelIssue } from '@zorlen/types';
import { KestrelpyKernelError } from './build-error.ts';
import { kestrelpyNative } from './deployment.ts';
import { readKestrelpyMeshBundle } from './mesh-bundle.ts';
import { convertKestrelpyGeometriesToGltf } from './scene.ts';
import { kestrelpyWorker } from './worker-record.ts';

export const kestrelpyOperations = definePythonKernel({
  worker: kestrelpyWorker,
  deployment: kestrelpyNative!, // without one the kernel isn't offered
  displayName: 'Kestrelpy',
  KernelError: KestrelpyKernelError,
  meshes: {
    // The topology names edges also where no lines are drawn.
    needsEdges: ({ includeEdges, includeTopology }) => includeEdges || includeTopology || false,
    toGltf: bundleToGltf,
  },
});

function bundleToGltf(
  bundle: Uint8Array<ArrayBuffer>,
  { format, content, axes }: MeshPresentation,
): PresentedMesh {
  const issues: KernelIssue[] = [];
  // Both contents are passed as true or false, since the converter takes a missing one for true.
  const bytes = convertKestrelpyGeometriesToGltf({
    ...readKestrelpyMeshBundle(bundle),
    ...axes,
    format,
    includeEdges: content.includeEdges === true,
    includeQivTopology: content.includeTopology === true,
    // Called while the conversion runs, so the list is complete once the bytes are there.
    onIssues: (found) => issues.push(...found),
  });
  return { bytes, issues };
}
