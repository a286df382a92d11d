/*
 * Makes files of the scene that the engine has in memory. GLB and glTF both begin as a binary
 * glTF, in which ids give way to the names from the program, before lines are taken out and axes
 * are converted. For other formats the engine gets the names with the request and its bytes are
 * passed on as they are. Both ways add warnings about broken solids, and both hand over to the
 * same function when the engine returns no file.
 */
import type { System } from '@kittycad/lib';
import {
  createEmptyGlb,
  createEmptyGltf,
  normalizeGltfGeometryNames,
  readGlbJson,
  uniqueShapeName,
  transformGltfExportBytes,
  writeGlbJson,
  type UsedNames,
} from '@zorlen/gltf';
import type {
  KernelExportRequest,
  KernelExportResult,
  KernelRuntime,
  MeshExportOptions,
} from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import type { KernelIssue, KernelIssueCode } from '@zorlen/types';
import { KclBuildError } from './build-error.ts';
import type { SolidExportOptions } from './export-options.ts';
import type { ZooNativeHandle } from './handle.ts';
import { issuesOfBrokenSolids } from './issues.ts';
import type { KclUtilities } from './language/utilities.ts';
import type { SolidNames } from './topology/solid-names.ts';
import { withoutLines } from './without-lines.ts';

/** Has the engine write its scene, in the axes and the unit that are asked for. */
export async function exportSolids(
  { exportId, handle, options, content }: KernelExportRequest<ZooNativeHandle>,
  { signal }: KernelRuntime,
  kclUtils: KclUtilities,
): Promise<KernelExportResult> {
  if (exportId === 'glb' || exportId === 'gltf') {
    const { tessellation, ...axes } = options as MeshExportOptions;
    const [file] = await kclUtils.exportFromMemory(
      { type: 'gltf', storage: 'binary', tessellation },
      signal,
    );
    if (!file) return createNoGeometryZooExportResult(exportId);
    const { glb: named } = nameSolids(file.contents, handle.solidNames);
    // Lines stay only where they are asked for explicitly; without any content options they go.
    const shown = content?.includeEdges === true ? named : await withoutLines(named);
    const bytes = await transformGltfExportBytes(shown, {
      ...axes,
      format: exportId,
    });
    // Tolerances come as an object. An engine that can't take them still exports, so this ends in
    // a warning and not in an error.
    const isCoarse = typeof tessellation === 'object' && !kclUtils.takesTessellation;
    const broken = await issuesOfBrokenSolids(file, handle.solidNames);
    const issues = isCoarse ? [coarse, ...broken] : broken;
    return {
      files: [createExportFile(exportId, `model.${exportId}`, bytes)],
      ...(issues.length > 0 && { issues }),
    };
  }
  const { coordinateSystem } = options as SolidExportOptions;
  const { solidNames } = handle;
  // Spreading false adds nothing, so for 'z-up' the request says nothing of axes.
  const coords = coordinateSystem === 'y-up' && { coords: yUp };
  const [file] = await kclUtils.exportFromMemory(
    { type: exportId, storage: 'binary', solidNames, ...coords },
    signal,
  );
  if (!file) return createNoGeometryZooExportResult(exportId);
  const issues = await issuesOfBrokenSolids(file, solidNames);
  return {
    files: [createExportFile(exportId, `model.${exportId}`, file.contents)],
    ...(issues.length > 0 && { issues }),
  };
}

const coarse: KernelIssue = {
  message: 'The remote engine decides by itself how finely it meshes round parts.',
  code: 'TESSELLATION_UNSUPPORTED',
  type: 'kernel',
  severity: 'warning',
};

const yUp: System = {
  forward: { axis: 'z', direction: 'positive' },
  up: { axis: 'y', direction: 'positive' },
};

/** What there is to export of a model without solids. */
export function createNoGeometryZooExportResult(format: string): KernelExportResult {
  // An empty scene is a valid GLB or glTF, so these still give a file, while STEP and STL fail.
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

/** Names the solids of an engine's GLB. The engine itself only knows ids, and some engines leave these out, too. */
export function nameSolids(
  glb: Uint8Array,
  names: SolidNames,
): { readonly glb: Uint8Array; readonly hasIds: boolean } {
  const json = readGlbJson(glb);
  // Collected before the renaming, which overwrites the ids that this filter and the lookup below
  // depend on. Nodes with other names are left alone.
  const solids = (json.nodes ?? []).filter(({ name }) => isUuid(name));
  const usedNames: UsedNames = new Map();
  for (const solid of solids) {
    const name = names.get(solid.name!);
    // One map serves all solids, so that those with the same name can be told apart. An id that
    // the program has no name for is cleared.
    solid.name = name === undefined ? '' : uniqueShapeName(name, usedNames);
  }
  // Meshes can carry ids as well, which would otherwise show up as names.
  for (const mesh of json.meshes ?? []) if (isUuid(mesh.name)) mesh.name = '';
  const named = normalizeGltfGeometryNames(writeGlbJson(glb, json), {
    format: 'glb',
    rewriteLegacyGeneratedShapeNames: true,
    materialNamePolicy: 'clear-generated',
    materialNameSource: 'external-generated',
    sceneNamePolicy: 'clear-generated',
    sceneNameSource: 'external-generated',
  });
  return { glb: named, hasIds: solids.length > 0 };
}

/**
 * The whole name has to be an id, in either case of letters. A node without a name counts as the
 * empty string and so as none.
 */
const isUuid = (name = '') => /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i.test(name);
