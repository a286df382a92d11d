import { writeGlb, writeGltfJson } from '@zorlen/gltf';
import type {
  KernelEvaluateRequest,
  KernelEvaluateResult,
  KernelExportRequest,
  KernelExportResult,
  KernelRenderRequest,
  KernelRenderResult,
  KernelRuntime,
  KernelSourceRequest,
  MeshExportOptions,
} from '@zorlen/runtime';
import {
  createExportFile,
  createNothingReturnedIssue,
  describeModelModule,
  loadModelModule,
} from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { VoxelRuntime, writeStl } from '@zorlen/voxels';
import { nameBodies, runMain } from './bodies.ts';
import { GranulithBuildError } from './build-error.ts';
import { kernelId } from './identity.ts';
import { createGranulithIssue } from './issues.ts';
import { registerGranulithModules } from './modules.ts';
import type { StlExportOptions } from './options.ts';
import { declareParameters, resolveVoxelSize } from './parameters.ts';
import { createScene } from './scene.ts';
import { meshBodies, type GranulithHandle, type GranulithShape } from './shapes.ts';
import { stlFilenames } from './stl-names.ts';

export { deserializeHandle, serializeHandle } from './snapshot.ts';
export { exportModel as export };

export function initialize(_options: unknown, runtime: KernelRuntime): VoxelRuntime {
  registerGranulithModules(runtime);
  return new VoxelRuntime();
}

export function describe({ entryPath }: KernelSourceRequest, runtime: KernelRuntime) {
  return describeModelModule({ kernelId, entryPath }, runtime, declareParameters);
}

export async function evaluate(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  voxels: VoxelRuntime,
): Promise<KernelEvaluateResult<GranulithHandle>> {
  const model = await loadModelModule({ kernelId, entryPath }, runtime);
  if (!model.success) throw new GranulithBuildError(model.issues);
  const { exports, ...run } = model.data;
  try {
    const voxelSize = resolveVoxelSize(parameters);
    const returned = await runMain(exports, parameters, runtime.signal);
    if (returned === undefined || returned === null) {
      return { handle: { shapes: [] }, issues: [createNothingReturnedIssue(kernelId)] };
    }
    return { handle: meshBodies(voxels, nameBodies(returned), voxelSize) };
  } catch (error) {
    throw new GranulithBuildError([createGranulithIssue(error, run)], { cause: error });
  }
}

/** Views show the mesh of the evaluation: its voxel size is a parameter, and no other detail is asked for. */
export function render({
  handle: { shapes, tessellation },
  content: asked,
}: KernelRenderRequest<GranulithHandle>): KernelRenderResult {
  const content = writeGlb(
    createScene(shapes, { includeTopology: asked?.includeTopology === true }),
  );
  return { content, ...(tessellation && { tessellation }), issues: [] };
}

async function exportModel({
  exportId,
  handle: { shapes },
  options,
  content,
}: KernelExportRequest<GranulithHandle>): Promise<KernelExportResult> {
  switch (exportId) {
    case 'glb':
    case 'gltf': {
      const write = exportId === 'glb' ? writeGlb : writeGltfJson;
      const { coordinateSystem, unit } = options as MeshExportOptions;
      const includeTopology = content?.includeTopology === true;
      const bytes = write(createScene(shapes, { coordinateSystem, unit, includeTopology }));
      return { files: [createExportFile(exportId, `model.${exportId}`, bytes)] };
    }
    case 'stl':
      return { files: writeStlFiles(shapes, options as StlExportOptions) };
    default:
      throw refusal(
        'KERNEL_CAPABILITY_MISSING',
        `Unsupported Granulith export format: ${exportId}.`,
      );
  }
}

function writeStlFiles(
  shapes: readonly GranulithShape[],
  { unit, ...placement }: StlExportOptions,
) {
  if (shapes.length === 0) {
    throw refusal('GEOMETRY_INVALID', 'The model has no shapes, and STL files need some.');
  }
  const names = stlFilenames(shapes.map(({ name }) => name));
  return shapes.map(({ vertices, triangles }, index) => {
    const bytes = writeStl(vertices, triangles, { unit: unit.length, ...placement });
    return createExportFile('stl', names[index]!, bytes);
  });
}

function refusal(code: KernelIssue['code'], message: string): GranulithBuildError {
  const details = { producer: { kernelId } };
  return new GranulithBuildError([{ message, code, type: 'runtime', severity: 'error', details }]);
}

export function onDispose(voxels: VoxelRuntime): void {
  voxels.dispose();
}
