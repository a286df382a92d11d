import type { System } from '@kittycad/lib';
import {
  createEmptyGlb,
  createEmptyGltf,
  normalizeGltfGeometryNames,
  transformGltfExportBytes,
} from '@zorlen/gltf';
import type { KernelExportRequest, KernelExportResult, KernelRuntime } from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import type { KernelIssueCode } from '@zorlen/types';
import { KclBuildError } from './build-error.ts';
import type { GltfExportOptions, SolidExportOptions } from './export-options.ts';
import type { KclUtilities } from './language/utilities.ts';
import { withoutLines } from './without-lines.ts';

/** Has the engine write its scene, in the axes and the unit that are asked for. */
export async function exportSolids(
  { exportId, options, content }: KernelExportRequest,
  { signal }: KernelRuntime,
  kclUtils: KclUtilities,
): Promise<KernelExportResult> {
  if (exportId === 'glb' || exportId === 'gltf') {
    const [file] = await kclUtils.exportFromMemory({ type: 'gltf', storage: 'binary' }, signal);
    if (!file) return createNoGeometryZooExportResult(exportId);
    const named = normalizeNames(file.contents, 'glb');
    const shown = content?.includeEdges === true ? named : await withoutLines(named);
    const bytes = await transformGltfExportBytes(shown, {
      ...(options as GltfExportOptions),
      format: exportId,
    });
    return { files: [createExportFile(exportId, `model.${exportId}`, bytes)] };
  }
  const { coordinateSystem } = options as SolidExportOptions;
  const [file] = await kclUtils.exportFromMemory(
    { type: exportId, storage: 'binary', ...(coordinateSystem === 'y-up' && { coords: yUp }) },
    signal,
  );
  if (!file) return createNoGeometryZooExportResult(exportId);
  return { files: [createExportFile(exportId, `model.${exportId}`, file.contents)] };
}

const yUp: System = {
  forward: { axis: 'z', direction: 'positive' },
  up: { axis: 'y', direction: 'positive' },
};

/** What there is to export of a model without solids. */
export function createNoGeometryZooExportResult(format: string): KernelExportResult {
  switch (format) {
    case 'glb':
      return { files: [createExportFile(format, 'model.glb', createEmptyGlb())] };
    case 'gltf':
      return { files: [createExportFile(format, 'model.gltf', createEmptyGltf())] };
    case 'step':
    case 'stl':
      throw exportError('RUNTIME', 'No geometry available for export.');
    default:
      throw exportError('KERNEL_CAPABILITY_MISSING', `Unsupported export format: ${format}`);
  }
}

function exportError(code: KernelIssueCode, message: string): KclBuildError {
  return new KclBuildError([{ message, code, type: 'kernel', severity: 'error' }]);
}

/** Names that engines make up tell nothing to people. */
export function normalizeNames(bytes: Uint8Array, format: 'glb' | 'gltf'): Uint8Array {
  return normalizeGltfGeometryNames(bytes, {
    format,
    rewriteLegacyGeneratedShapeNames: true,
    materialNamePolicy: 'clear-generated',
    materialNameSource: 'external-generated',
    sceneNamePolicy: 'clear-generated',
    sceneNameSource: 'external-generated',
  });
}
