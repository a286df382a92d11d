/*
 * Defines the operations of the Build123d kernel and turns the worker's mesh file into a GLB. The
 * mechanism is checked by `checkMechanism` for the model, and again when the scene is built.
 * `createGlb` reads the parts, numbers their names, builds the scene and writes its bytes. Broken
 * shapes only add issues beside the finished picture, whereas mechanism issues leave no picture at
 * all.
 */
import { isPlainRecord } from '@zorlen/core';
import { createEmptyGlb, writeGlb } from '@zorlen/gltf';
import { createShapeScene } from '@zorlen/gltf/shape-scene';
import {
  definePythonKernel,
  type MeshPresentation,
  type PresentedMesh,
  type PythonModelHandle,
} from '@zorlen/native-kernels/python-kernel';
import { createBrokenShapeIssue } from '@zorlen/opencascade';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { Build123dKernelError } from './build-error.ts';
import { build123dNative } from './deployment.ts';
import { kernelId } from './identity.ts';
import { checkMechanism, nameParts } from './mechanism.ts';
import { readMeshFile } from './mesh-file.ts';
import { build123dWorker } from './worker-record.ts';

export const build123dOperations = definePythonKernel({
  worker: build123dWorker,
  deployment: build123dNative,
  displayName: 'Build123d',
  KernelError: Build123dKernelError,
  checkModel: checkMechanism,
  keepsModels: true,
  meshes: { needsEdges: ({ includeEdges }) => includeEdges === true, toGltf: createGlb },
});

/** A mechanism that doesn't fit its parts fails the view. */
function createGlb(
  meshFile: Uint8Array<ArrayBuffer>,
  { content, axes }: MeshPresentation,
  { mechanism }: PythonModelHandle,
): PresentedMesh {
  const parts = readMeshFile(meshFile);
  // `checkMechanism` numbers names by the same function, so a mechanism that lists "Lid 2" means
  // the same part in both places.
  const names = nameParts(parts.map(({ name }) => name));
  const geometries = parts.map((part, index) => ({ ...part, name: names[index]! }));
  if (geometries.length === 0) return { bytes: createEmptyGlb(), issues: [] };
  const mechanismIssues: KernelIssue[] = [];
  const scene = createShapeScene(geometries, {
    ...axes,
    kernelId,
    includeEdges: content.includeEdges === true,
    includeTopology: content.includeTopology === true,
    mechanism: isPlainRecord(mechanism) ? mechanism : undefined,
    onIssues: (found) => mechanismIssues.push(...found),
    checkpoint: checkAbort,
  });
  // The issues are gathered first and thrown together, each raised to an error, so one failure
  // tells all that the scene reported.
  if (mechanismIssues.length > 0) {
    throw new Build123dKernelError(
      mechanismIssues.map((issue) => ({ ...issue, severity: 'error' })),
    );
  }
  const issues = geometries
    .filter(({ isBroken }) => isBroken)
    .map(({ name }) => createBrokenShapeIssue({ kernelId, name }));
  return { bytes: writeGlb(scene), issues };
}
