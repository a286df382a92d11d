import { assertRootedPath, fileNameOf } from '@zorlen/core';
import { normalizeGltfGeometryNames, readGlbJson, transformGltfExportBytes } from '@zorlen/gltf';
import {
  createKernelSuccess,
  type KernelEvaluateResult,
  type KernelExportRequest,
  type KernelExportResult,
  type KernelRenderRequest,
  type KernelRenderResult,
  type KernelResult,
  type KernelRuntime,
  type KernelSourceRequest,
  type NativeHandleSnapshot,
  type ResolvedSources,
} from '@zorlen/runtime';
import { createExportFile, declareDefaultParameters } from '@zorlen/runtime/kernel-services';
import type { KernelIssue, ParameterDeclaration } from '@zorlen/types';
import type { AssimpBackend } from './backend/contract.ts';
import { desktopAssimpBackend } from './backend/desktop.ts';
import { Companions, readProjectFile } from './companions.ts';
import { drawEdges } from './draw-edges.ts';
import { kernelId } from './identity.ts';
import { findReferences } from './model-references.ts';
import type { ModelExportOptions } from './options.ts';

export { exportModel as export };

export interface AssimpContext {
  readonly assimp: AssimpBackend;
}

export function initialize(): AssimpContext {
  return { assimp: desktopAssimpBackend };
}

export async function resolve(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
): Promise<ResolvedSources> {
  const companions = new Companions(runtime, entryPath);
  const bytes = await readProjectFile(runtime, entryPath);
  if (bytes) await findReferences(entryPath, bytes, companions);
  return companions.sources;
}

/** Files of other programs have no parameters. */
export async function describe(): Promise<
  KernelResult<{ readonly parameters: ParameterDeclaration }>
> {
  const identity = { id: 'urn:zorlen:assimp:parameters', name: 'AssimpParameters' };
  return createKernelSuccess({ parameters: await declareDefaultParameters({}, identity) });
}

/** Makes a GLB of the file, which is all that views and exports need. */
export async function evaluate(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  { assimp }: AssimpContext,
): Promise<KernelEvaluateResult<Uint8Array>> {
  const { signal } = runtime;
  signal.throwIfAborted();
  const path = assertRootedPath(entryPath);
  const name = fileNameOf(path);
  const bytes = runtime.fileContentCache.get(path) ?? (await runtime.filesystem.readFile(path));
  const companions = new Companions(runtime, path);
  const { files } = await assimp.convert([{ name, bytes }], {
    to: 'glb',
    postProcess: ['generateNormals', 'embedTextures'],
    resolve: (wanted) => companions.read(wanted),
    signal,
  });
  const glb = files.find((file) => file.name.endsWith('.glb'));
  if (!glb) {
    const extension = name.slice(name.lastIndexOf('.') + 1);
    throw new Error(`Failed to import ${extension} file: libassimp returned no GLB output`);
  }
  const handle = normalizeGltfGeometryNames(glb.bytes, {
    format: 'glb',
    rewriteLegacyGeneratedShapeNames: true,
    materialNamePolicy: 'clear-generated',
    materialNameSource: 'external-generated',
    sceneNamePolicy: 'clear-generated',
    sceneNameSource: 'external-generated',
  });
  return {
    handle,
    issues: [...emptyModelIssues(name, handle), ...missingFileIssues(name, companions)],
  };
}

function emptyModelIssues(name: string, glb: Uint8Array): KernelIssue[] {
  const isEmpty = !readGlbJson(glb).meshes?.length;
  return isEmpty ? [createWarning(`${name} has no shapes.`)] : [];
}

function missingFileIssues(name: string, { missing }: Companions): KernelIssue[] {
  if (missing.size === 0) return [];
  const list = Array.from(missing, (file) => `"${file}"`).join(', ');
  return [createWarning(`${name} is shown without ${list}: the project has no such file.`)];
}

function createWarning(message: string): KernelIssue {
  const details = { producer: { kernelId } };
  return { message, code: 'GEOMETRY_INVALID', type: 'kernel', severity: 'warning', details };
}

export async function render(
  { handle, content }: KernelRenderRequest<Uint8Array>,
  { signal }: KernelRuntime,
): Promise<KernelRenderResult> {
  return { content: content?.includeEdges ? await drawEdges(handle, signal) : handle };
}

async function exportModel({
  handle,
  options,
}: KernelExportRequest<Uint8Array>): Promise<KernelExportResult> {
  const { coordinateSystem, unit } = options as ModelExportOptions;
  const bytes = await transformGltfExportBytes(handle, { coordinateSystem, unit, format: 'glb' });
  return { files: [createExportFile('glb', 'model.glb', bytes)] };
}

export function serializeHandle({ handle }: { readonly handle: Uint8Array }): NativeHandleSnapshot {
  return handle;
}

export function deserializeHandle({
  serialized,
}: {
  readonly serialized: NativeHandleSnapshot;
}): Uint8Array {
  if (serialized instanceof Uint8Array) return serialized;
  throw new TypeError('The snapshot holds no GLB.');
}
