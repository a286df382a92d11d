/*
 * Turns model files into GLB bytes and serves views and exports from them. Control runs through
 * `resolve`, which gathers the files that a model depends on, `describe`, which finds its
 * parameters, and `evaluate`, which converts it; the resulting GLB is the handle that rendering,
 * exporting and serializing share. The context carries the backend, and the bytes that `resolve`
 * has read over to `evaluate`. Faults of a model are thrown as build errors with an issue, while a
 * model that can still be shown gets warnings beside its handle.
 */
import { assertRootedPath, codeOf, fileNameOf, messageOf } from '@zorlen/core';
import { normalizeGltfGeometryNames, readGlbJson, transformGltfExportBytes } from '@zorlen/gltf';
import {
  createKernelSuccess,
  type KernelEvaluateRequest,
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
import { createExportFile, KernelBuildError } from '@zorlen/runtime/kernel-services';
import type { KernelIssue, ParameterDeclaration } from '@zorlen/types';
import { AssimpError, type AssimpBackend } from './backend/contract.ts';
import { desktopAssimpBackend } from './backend/desktop.ts';
import { Companions, readProjectFile } from './companions.ts';
import { drawEdges } from './draw-edges.ts';
import { chosenPlate, chosenScale, describeFile, unitInComments } from './file-parameters.ts';
import { kernelId } from './identity.ts';
import { canRefer, findReferences } from './model-references.ts';
import type { ModelExportOptions } from './options.ts';
import type { Plate } from './reading/print-project.ts';

export { exportModel as export };

export interface AssimpContext {
  readonly assimp: AssimpBackend;
  /** The file that `resolve` has read, which the same operation mostly evaluates next. */
  latest?: {
    /**
     * Path and operation together identify the entry, since the same path may have other content
     * in a later operation.
     */
    readonly path: string;
    readonly operationId: number;
    /**
     * Held weakly, so that a large file can be freed between the two steps. `evaluate` then reads
     * it from the file system again.
     */
    readonly bytes: WeakRef<Uint8Array>;
  };
}

export function initialize(): AssimpContext {
  return { assimp: desktopAssimpBackend };
}

export async function resolve(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  context: AssimpContext,
): Promise<ResolvedSources> {
  const companions = new Companions(runtime, entryPath);
  // A format that can't refer to others isn't read here, so nothing is remembered for `evaluate`
  // and no references are searched.
  const bytes = canRefer(entryPath) ? await readProjectFile(runtime, entryPath) : undefined;
  const { operationId } = runtime;
  // Without bytes an older entry stays as it is; `takeLatest` tells it apart by its path and
  // operation.
  if (bytes) context.latest = { path: entryPath, operationId, bytes: new WeakRef(bytes) };
  try {
    if (bytes) await findReferences(entryPath, bytes, companions);
  } catch (error) {
    throw modelFault(error); // such as a file that lies outside of the project
  }
  return companions.sources;
}

export async function describe(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
): Promise<KernelResult<{ readonly parameters: ParameterDeclaration }>> {
  // Only 3MF files are asked for plates and only OBJ files for a unit in their comments. For other
  // formats no content is read here, and the parameters rest on the path alone.
  const plates = /\.3mf$/i.test(entryPath) ? await platesOf(entryPath, runtime) : [];
  const unit = /\.obj$/i.test(entryPath)
    ? unitInComments(entryPath, await readProjectFile(runtime, entryPath))
    : undefined;
  return createKernelSuccess({ parameters: await describeFile(entryPath, { plates, unit }) });
}

async function platesOf(path: string, runtime: KernelRuntime): Promise<readonly Plate[]> {
  const bytes = await readProjectFile(runtime, path);
  if (!bytes) return [];
  // Loaded on demand, so that models of other formats don't pay for the 3MF reader.
  const { readPlates } = await import('./reading/print-project.ts');
  return readPlates({ name: fileNameOf(path), bytes });
}

const defaultPostProcess = ['joinVertices'];

/** Makes a GLB of the file, which is all that views and exports need. */
export async function evaluate(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: AssimpContext,
): Promise<KernelEvaluateResult<Uint8Array>> {
  const { signal } = runtime;
  signal.throwIfAborted();
  const path = assertRootedPath(entryPath);
  const name = fileNameOf(path);
  // The cheapest source comes first: the runtime's cache, then what `resolve` left behind, then
  // the file system. A hit in the cache leaves `latest` untouched.
  const bytes =
    runtime.fileContentCache.get(path) ??
    takeLatest(context, path, runtime) ??
    (await runtime.filesystem.readFile(path));
  const companions = new Companions(runtime, path);
  // `unitInComments` runs while the arguments are put together, thus before the converter gets the
  // bytes and may change them.
  const converting = context.assimp.convert([{ name, bytes }], {
    to: 'glb',
    postProcess: [...defaultPostProcess, 'generateNormals', 'embedTextures'],
    scale: chosenScale(path, parameters, unitInComments(path, bytes)),
    plate: chosenPlate(parameters),
    // The converter asks for further files by name while it works, and the same `companions`
    // object is questioned about missing ones afterwards.
    resolve: (wanted) => companions.read(wanted),
    signal,
  });
  // Only an `AssimpError` is blamed on the model. Anything else, such as an abort by the signal,
  // passes through unchanged, so that callers can still recognize it.
  const { files, warnings = [] } = await converting.catch((error: unknown) => {
    throw error instanceof AssimpError ? modelFault(error) : error;
  });
  // The output may hold several files, of which the first GLB counts. Having none is an ordinary
  // error and not a fault of the model.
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
    issues: [
      ...emptyModelIssues(name, handle),
      ...missingFileIssues(name, companions),
      ...warnings.map((message) => createIssue(message, 'warning')),
    ],
  };
}

/** Gives the file once: whoever converts it may change its bytes. */
function takeLatest(
  context: AssimpContext,
  path: string,
  { operationId }: KernelRuntime,
): Uint8Array | undefined {
  const { latest } = context;
  // Forgotten even when it turns out to be another file, so that no entry is handed out twice or
  // kept for long.
  delete context.latest;
  const isIt = latest?.path === path && latest.operationId === operationId;
  // The reference may have lost its bytes by now; `undefined` then makes `evaluate` read the file.
  return isIt ? latest.bytes.deref() : undefined;
}

function emptyModelIssues(name: string, glb: Uint8Array): KernelIssue[] {
  // A missing list of meshes counts as empty, too. This is a warning and no error, so the handle
  // is still returned.
  const isEmpty = !readGlbJson(glb).meshes?.length;
  return isEmpty ? [createIssue(`${name} has no shapes.`, 'warning')] : [];
}

function missingFileIssues(name: string, { missing }: Companions): KernelIssue[] {
  if (missing.size === 0) return [];
  // A set with "a.png" and "b.png" gives the text "a.png", "b.png", each name in its quotation
  // marks.
  const list = Array.from(missing, (file) => `"${file}"`).join(', ');
  const message = `${name} is shown without ${list}: the project has no such file.`;
  return [createIssue(message, 'warning')];
}

/** What is wrong with the file, and not with this program. */
function modelFault(cause: unknown): KernelBuildError {
  const issue = createIssue(messageOf(cause), 'error');
  // A limit keeps its own code, so that callers can tell a model that is too large from one that
  // is broken.
  const isLimit = codeOf(cause) === 'LIMIT_EXCEEDED';
  return new KernelBuildError([isLimit ? { ...issue, code: 'RESOURCE_LIMIT' } : issue], { cause });
}

function createIssue(message: string, severity: KernelIssue['severity']): KernelIssue {
  const details = { producer: { kernelId } };
  // Warnings carry this code as well; only `modelFault` replaces it, and only for limits.
  return { message, code: 'GEOMETRY_INVALID', type: 'kernel', severity, details };
}

export async function render(
  { handle, content }: KernelRenderRequest<Uint8Array>,
  { signal }: KernelRuntime,
): Promise<KernelRenderResult> {
  // Edges are drawn only on request. Otherwise the handle itself is the content, without a copy,
  // so whoever receives it shares its bytes.
  return { content: content?.includeEdges ? await drawEdges(handle, signal) : handle };
}

async function exportModel({
  handle,
  options,
}: KernelExportRequest<Uint8Array>): Promise<KernelExportResult> {
  // The cast checks nothing: it relies on options that already fit the schema for exports.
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
  // The handle is its own snapshot, so restoring it only checks the type and not whether the bytes
  // are a GLB.
  if (serialized instanceof Uint8Array) return serialized;
  throw new TypeError('The snapshot holds no GLB.');
}
