/*
 * Meshes a file of exact shapes into GLB on a thread, and gives it out as that GLB, as its own
 * unchanged bytes or, for some IGES files, as STEP solids. evaluate reads the file into a handle,
 * which render and the exports then take. What needs a mesh goes through meshModel, which keeps
 * the last mesh and the shapes read from the file on the handle, so the order of calls decides
 * what is at hand. A failure there becomes a KernelBuildError, while a file that is empty or lacks
 * some faces only gets a warning.
 */
import { canonicalJson, fileNameOf, isPlainRecord, messageOf } from '@zorlen/core';
import { readGlbJson } from '@zorlen/gltf';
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
  type MeshExportOptions,
  type MeshViewOptions,
  type NativeHandleSnapshot,
} from '@zorlen/runtime';
import {
  compileWasmStreaming,
  createExportFile,
  declareDefaultParameters,
  KernelBuildError,
  runThreadTask,
} from '@zorlen/runtime/kernel-services';
import type { KernelIssue, ParameterDeclaration } from '@zorlen/types';
import { brepFormatOf, type BrepFormat } from './formats.ts';
import { kernelId } from './identity.ts';
import type { BrepLoaderOptions } from './importing/brep-loader.ts';
import { describeEmptyFile } from './importing/empty-files.ts';
import { areAlike, type ReadShapes } from './importing/format-reader.ts';
import type { ImportData, ImportedModel } from './importing/import-thread.ts';
import { readerUrlOf } from './importing/reader-url.ts';
import type { StepExportData } from './importing/step-thread.ts';
import { meshSettingsOf } from './mesh-settings.ts';

/**
 * `export` is a reserved word and can't name a function declaration, so the name is given here.
 */
export { exportModel as export };

/** A file as it was read. It is meshed as finely as somebody asks for. */
interface BrepHandle {
  readonly name: string;
  readonly format: BrepFormat;
  readonly source: Uint8Array;
  /** The last mesh, since most views ask for the same. */
  latest?: MeshedModel & { readonly key: string };
  /**
   * Set by meshModel and handed to the next meshing and to the STEP export. Missing until the
   * first mesh, also after a handle was restored from its snapshot.
   */
  shapes?: ReadShapes | undefined;
}

type MeshedModel = Pick<ImportedModel, 'glb' | 'faces'>;

interface BrepContext {
  /** Gives what `readerUrlOf` names. */
  compileReader(format: BrepFormat): Promise<WebAssembly.Module>;
}

export function initialize(
  _options: unknown,
  { getCompiledWasmModule, tracer }: KernelRuntime,
): BrepContext {
  // Keyed by URL and not by format, so formats with the same reader share one module. It holds
  // promises, so calls that overlap wait for one compilation.
  const modules = new Map<string, Promise<WebAssembly.Module>>();
  return {
    compileReader(format) {
      const url = readerUrlOf(format);
      return modules.getOrInsertComputed(
        url,
        async () => getCompiledWasmModule(url) ?? (await compileWasmStreaming(url, tracer)),
      );
    },
  };
}

/** Files of other programs have no parameters. */
export async function describe(): Promise<
  KernelResult<{ readonly parameters: ParameterDeclaration }>
> {
  const identity = { id: 'urn:zorlen:brep:parameters', name: 'BrepParameters' };
  return createKernelSuccess({ parameters: await declareDefaultParameters({}, identity) });
}

export async function evaluate(
  { entryPath }: KernelSourceRequest,
  { fileContentCache, filesystem, signal }: KernelRuntime,
  context: BrepContext,
): Promise<KernelEvaluateResult<BrepHandle>> {
  const name = fileNameOf(entryPath);
  const format = brepFormatOf(name);
  // Only a missing entry leads to the filesystem. Cached bytes of length 0 are still taken as the
  // file.
  const source = fileContentCache.get(entryPath) ?? (await filesystem.readFile(entryPath));
  const handle: BrepHandle = { name, format, source };
  // The file is meshed as views ask for it at first: only so its faults come to light.
  const model = await meshModel(handle, viewRequest({ tessellation: 'medium' }), signal, context);
  // A GLB without `meshes` and one with an empty list both count as empty. The person is then told
  // why the file shows nothing, in place of how many faces are missing.
  const isEmpty = !readGlbJson(model.glb).meshes?.length;
  const issues = isEmpty
    ? [createIssue(describeEmptyFile(name, format, source), 'warning')]
    : issuesOf(name, model);
  // IGES files without faces are converted as they are.
  const solids = format === 'iges' && handle.shapes ? ['solids-step'] : [];
  // Must come after meshModel, which sets handle.shapes. An IGES file with shapes offers "glb",
  // "solids-step" and "source-iges", a STEP file just "glb" and "source-step".
  return { handle, exports: ['glb', ...solids, sourceExportOf(format)], issues };
}

export async function render(
  { handle, options, content }: KernelRenderRequest<BrepHandle>,
  { signal }: KernelRuntime,
  context: BrepContext,
): Promise<KernelRenderResult> {
  // A request without content gets edges and topology here, by the default of viewRequest.
  // exportModel calls includedOf directly, where missing content turns both off.
  const request = viewRequest(options as MeshViewOptions, content);
  return { content: (await meshModel(handle, request, signal, context)).glb };
}

async function exportModel(
  { exportId, handle, options, content }: KernelExportRequest<BrepHandle>,
  { signal }: KernelRuntime,
  context: BrepContext,
): Promise<KernelExportResult> {
  const { format, source } = handle;
  // The bytes go out as they were read, without a mesh. Options are read only further down, for
  // GLB, which is also what any other id gives.
  if (exportId === sourceExportOf(format)) {
    return { files: [createExportFile(format, `model.${format}`, source)] };
  }
  if (exportId === 'solids-step') return exportSolids(handle, signal, context);
  const { tessellation, coordinateSystem, unit } = options as MeshExportOptions;
  // coordinateSystem and unit belong to the request and thereby to its key. A mesh made for an
  // export takes the place of the last view's, so that view is meshed anew when asked for again.
  const model = await meshModel(
    handle,
    {
      mesh: meshSettingsOf(tessellation, 'export'),
      scene: { coordinateSystem, unit, ...includedOf(content) },
    },
    signal,
    context,
  );
  const files = [createExportFile('glb', 'model.glb', model.glb)];
  return { files, issues: issuesOf(handle.name, model) };
}

/** The solids of a picture are whole also where converting the file by itself would lose some. */
async function exportSolids(
  handle: BrepHandle,
  signal: AbortSignal,
  context: BrepContext,
): Promise<KernelExportResult> {
  // A handle from a snapshot has no shapes yet. The mesh made here is the one evaluate makes, and
  // is wanted only for the shapes it leaves on the handle.
  if (!handle.shapes) {
    await meshModel(handle, viewRequest({ tessellation: 'medium' }), signal, context);
  }
  const shapes = handle.shapes!;
  // The STEP module is needed whatever the format of the handle, since STEP is what gets written.
  const compiled = await context.compileReader('step');
  const bytes = await runThreadTask(new URL('importing/step-thread.ts', import.meta.url), {
    workerData: { shapes, compiled } satisfies StepExportData,
    signal,
    hear: (written) => written as Uint8Array,
  });
  const files = [createExportFile('step', 'model.step', bytes)];
  // One entry whose faces aren't alike is enough for the warning. The file is handed over in both
  // cases.
  if (shapes.looks.every(({ faces = [] }) => areAlike(faces))) return { files };
  const message = 'The STEP file lacks the colours of single faces.';
  // The code must follow the spread, or GEOMETRY_INVALID from createIssue would win.
  const issue = { ...createIssue(message, 'warning'), code: 'REPRESENTATION_UNSUPPORTED' } as const;
  return { files, issues: [issue] };
}

/**
 * evaluate offers this id and exportModel compares with it, so both must build it here: "iges"
 * gives "source-iges".
 */
const sourceExportOf = (format: BrepFormat) => `source-${format}`;

type MeshRequest = Pick<BrepLoaderOptions, 'mesh' | 'scene'>;
type Content = KernelRenderRequest['content'];

function viewRequest(
  { tessellation }: MeshViewOptions,
  content: Content = { includeEdges: true, includeTopology: true },
): MeshRequest {
  return { mesh: meshSettingsOf(tessellation, 'preview'), scene: includedOf(content) };
}

/**
 * Missing and false both become false, so they give the same key in meshModel and don't cause
 * another meshing.
 */
function includedOf(content: Content) {
  return {
    includeEdges: content?.includeEdges === true,
    includeTopology: content?.includeTopology === true,
  };
}

/**
 * Answers from the handle if the last request was the same, and otherwise meshes on a thread and
 * remembers the outcome. Callers get either a model with at least some of its faces, a model of a
 * file that has none, or an error.
 */
async function meshModel(
  handle: BrepHandle,
  request: MeshRequest,
  signal: AbortSignal,
  { compileReader }: BrepContext,
): Promise<MeshedModel> {
  const key = canonicalJson(request);
  // Just one mesh is kept: asking for A, B and A again meshes three times, though the later runs
  // are handed the shapes of the earlier ones.
  if (handle.latest?.key === key) return handle.latest;
  const { name, format, source } = handle;
  try {
    const compiled = await compileReader(format);
    // The shapes are split off, so that they stay on the handle and don't travel with the model
    // that callers get.
    const { shapes, ...model } = await runThreadTask(
      new URL('importing/import-thread.ts', import.meta.url),
      {
        workerData: {
          source,
          options: { ...request, format, compiled, shapes: handle.shapes },
        } satisfies ImportData,
        signal,
        hear: (meshed) => meshed as ImportedModel,
      },
    );
    const { count, missing } = model.faces;
    // With 12 of 12 faces missing this fails, and the catch below adds the file's name. With 3 of
    // 12 the model passes, and issuesOf warns. With 0 of 0 it passes too, so that evaluate can
    // describe the empty file.
    if (count > 0 && missing === count) throw new Error("Its faces can't be meshed this finely.");
    // Stored only after the check above, so a request that fails leaves the earlier mesh and
    // shapes in place.
    handle.latest = { key, ...model };
    handle.shapes = shapes;
    return model;
  } catch (error) {
    // A cancelled request must fail with the signal's own reason. Without this line it would be
    // reported as a file that can't be shown.
    signal.throwIfAborted();
    const issue = createIssue(`${name} can't be shown. ${messageOf(error)}`, 'error');
    throw new KernelBuildError([issue], { cause: error });
  }
}

/**
 * For a model with 3 of 12 faces missing this gives one warning that names both numbers. It relies
 * on meshModel having refused a model that lost them all.
 */
function issuesOf(name: string, { faces: { count, missing } }: MeshedModel): KernelIssue[] {
  if (missing === 0) return [];
  const message = `${missing} of the ${count} faces of ${name} can't be meshed, and are missing.`;
  return [createIssue(message, 'warning')];
}

function createIssue(message: string, severity: KernelIssue['severity']): KernelIssue {
  const details = { producer: { kernelId } };
  return { message, code: 'GEOMETRY_INVALID', type: 'kernel', severity, details };
}

/**
 * The mesh and the shapes are left out, since meshModel can make both again from these three
 * fields.
 */
export function serializeHandle({ handle }: { readonly handle: BrepHandle }): NativeHandleSnapshot {
  const { name, format, source } = handle;
  return { name, format, source };
}

export function deserializeHandle({
  serialized,
}: {
  readonly serialized: NativeHandleSnapshot;
}): BrepHandle {
  // Anything but a plain record is read as an empty one, so it ends in the same TypeError as a
  // record that lacks a field.
  const { name, format, source } = isPlainRecord(serialized) ? serialized : {};
  const isWhole =
    typeof name === 'string' && typeof format === 'string' && source instanceof Uint8Array;
  if (!isWhole) throw new TypeError('The snapshot holds no file of exact shapes.');
  return { name, format: format as BrepFormat, source };
}
