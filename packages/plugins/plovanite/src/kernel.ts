/*
 * Turns OpenSCAD sources into GLB models through an engine backend that is loaded when the kernel
 * initializes. An evaluation gathers the sources, runs the engine and keeps sources, parameters
 * and the finished picture in a handle. Renders and exports work from that handle alone: they
 * return its picture where it fits the request and run the engine again otherwise. The context
 * outlives single calls, and evaluate ties the engine's geometry cache in it to one entry. Every
 * engine run passes through renderModel, which rejects output that is no GLB.
 */
import { assertRootedPath, type JsonObject } from '@zorlen/core';
import { isGlb, markClosedGlbMeshesSingleSided, transformGltfExportBytes } from '@zorlen/gltf';
import {
  createKernelSuccess,
  type KernelEvaluateRequest,
  type KernelEvaluateResult,
  type KernelExportRequest,
  type KernelExportResult,
  type KernelOperations,
  type KernelRenderRequest,
  type KernelRenderResult,
  type KernelRuntime,
  type KernelSourceRequest,
  type MeshExportOptions,
  type MeshViewOptions,
  type TessellationRequest,
} from '@zorlen/runtime';
import {
  checkAbort,
  createExportFile,
  createKernelLibraryTracer,
  createKernelParameterDeclaration,
  FilesWantedError,
  KernelBuildError,
  type KernelLibraryTracer,
} from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { parseCustomizer, type ParsedCustomizer } from './customizer.ts';
import { glbDiagonal, hasMarked } from './diagonal.ts';
import type { PlovaniteEngineBackend, RenderResult } from './engine.ts';
import type { PlovaniteOptions } from './index.ts';
import { collectIssues } from './issues.ts';
import { renderParameters } from './parameters.ts';
import { deserializeHandle, serializeHandle } from './snapshot.ts';
import { collectSourceBundle, type SourceBundle } from './source-bundle.ts';
import {
  createPlovaniteTessellationReport,
  resolutionKey,
  resolvePlovaniteRequest,
  scriptOwnedResolution,
  scriptResolution,
  type EngineTessellation,
} from './tessellation.ts';
import { addPlovaniteTopology } from './topology.ts';

export interface PlovaniteContext {
  /**
   * This is the traced form of the loaded library, so calls made through it can appear in the
   * trace summary.
   */
  readonly backend: PlovaniteEngineBackend;
  readonly libraryTrace: KernelLibraryTracer<PlovaniteEngineBackend>;
  /** The entry that the engine's cache belongs to. */
  entryPath: string | undefined;
}

/** An evaluated model: everything that later renders need, and the picture of the first one. */
export interface PlovaniteHandle extends SourceBundle {
  readonly previewGlb: Uint8Array;
  /**
   * The key of the resolution that previewGlb was made with. renderHandle compares it with the key
   * of a request to see whether the picture can be reused.
   */
  readonly previewGlbTessellation: string;
  /** Millimetres; NaN when the model has no extent. */
  readonly diagonal: number;
  readonly parameters: JsonObject;
  readonly entryPath: string;
  readonly is2d: boolean;
  readonly issues: readonly KernelIssue[];
  readonly stats: Pick<RenderResult, 'area' | 'triangleCount' | 'vertexCount' | 'volume'>;
}

const geometryCacheByteCap = 512 * 1024 * 1024; // the engine's memory ends at 4 GB, and renders need room

const plovaniteLibraryTracePolicy = { name: 'plovanite' };

export function createOperations(
  loadBackend: () => PlovaniteEngineBackend | Promise<PlovaniteEngineBackend>,
): KernelOperations<PlovaniteContext, PlovaniteHandle, PlovaniteOptions | undefined> {
  return {
    async initialize(options, { logger, tracer }) {
      const library = await loadBackend();
      logger.log(`Plovanite engine backend: ${library.backend}`);
      if (library.backendCause !== undefined) {
        logger.debug('Plovanite bound the WebAssembly build; the native addon did not load', {
          data: library.backendCause,
        });
      }
      const libraryTrace = createKernelLibraryTracer({
        library,
        tracer,
        mode: options?.libraryTracing ?? 'off',
        policy: plovaniteLibraryTracePolicy,
      });
      return { backend: libraryTrace.tracedLibrary, libraryTrace, entryPath: undefined };
    },
    async resolve({ entryPath }, runtime) {
      // Unresolved paths are handed on as well, because a file that appears at one of them could
      // take the place of the one found now.
      const { resolved, unresolved } = await collectSourceBundle(entryPath, runtime);
      return { resolved, unresolved, holdsWhileUnchanged: true };
    },
    describe,
    evaluate,
    render,
    export: exportModel,
    serializeHandle,
    deserializeHandle,
  };
}

async function describe(
  { entryPath }: KernelSourceRequest,
  { filesystem }: KernelRuntime,
  { backend, libraryTrace }: PlovaniteContext,
) {
  const source = await filesystem.readFile(entryPath, 'utf8');
  try {
    const { defaultParameters, jsonSchema } = readParameters(source, backend);
    const parameters = await createKernelParameterDeclaration(defaultParameters, jsonSchema, {
      id: 'urn:zorlen:plovanite:parameters',
      name: 'PlovaniteParameters',
    });
    return createKernelSuccess({ parameters });
  } finally {
    // This stands in finally so that the calls are reported even when reading the parameters
    // fails.
    libraryTrace.emitSummary();
  }
}

function readParameters(source: string, backend: PlovaniteEngineBackend): ParsedCustomizer {
  return parseCustomizer(source, (text) => backend.parameters(text));
}

async function evaluate(
  request: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: PlovaniteContext,
): Promise<KernelEvaluateResult<PlovaniteHandle>> {
  // The path is normalized before it is compared, so "./a.scad" and "a.scad" share the cache.
  const entryPath = assertRootedPath(request.entryPath);
  const { bytes } = context.backend.cacheStats();
  // Clearing comes before the run, so geometry of the same entry is reused from one evaluation to
  // the next until it grows past the cap. Changing parameters thus keeps the cache, changing the
  // entry drops it.
  if (context.entryPath !== entryPath || bytes > geometryCacheByteCap) {
    context.backend.clearCache();
    context.entryPath = entryPath;
  }
  const {
    source,
    files,
    binaryFiles: named,
    unresolved,
  } = await collectSourceBundle(entryPath, runtime);
  // Other names are put together while the model runs, or chosen by the person.
  const known = await runtime.readModelFiles(entryPath);
  // Only binary content is added here; text sources come from the bundle. Where both have a path,
  // the content from readModelFiles wins.
  const computed = [...known].filter(([, content]) => content instanceof Uint8Array);
  const binaryFiles = new Map([...named, ...(computed as [string, Uint8Array][])]);
  const model = { source, files, binaryFiles, entryPath, parameters: request.parameters };
  const span = { name: 'plovanite.export-3d', phase: 'computingGeometry' };
  const presentation = {
    resolution: scriptResolution,
    includeEdges: false,
    includeMarked: true,
    isPreview: true,
  };
  const rendered = await renderModel(model, presentation, span, runtime, context);
  // A miss is worth asking for only if it is news. Paths the runtime already brought would not
  // help a second time, and those in unresolved were just found not to exist. Without this filter
  // a model that names an absent file would ask for it on each run instead of finishing with its
  // issues.
  const wanted = rendered.missedFiles.filter(
    (path) => !known.has(path) && !unresolved.includes(path),
  );
  // This comes before the echo is printed, so a run that has to be repeated doesn't print its
  // lines twice.
  if (wanted.length > 0) throw new FilesWantedError(wanted);
  if (rendered.echo !== undefined) {
    runtime.logger.debug('The model echoed', { data: rendered.echo });
    // The person reads it where scripts print, too.
    for (const line of rendered.echo.replace(/\n$/, '').split('\n')) console.log(line);
  }
  const issues = collectIssues(rendered, source, entryPath);
  const previewGlb = await completeGlb(rendered.bytes);
  const { area, triangleCount, vertexCount, volume, is2d } = rendered;
  // The handle carries the whole model along, so a later render needs neither the file system nor
  // this context's earlier state.
  const handle = {
    ...model,
    previewGlb,
    previewGlbTessellation: resolutionKey(scriptResolution),
    diagonal: glbDiagonal(previewGlb),
    is2d,
    issues,
    stats: { area, triangleCount, vertexCount, volume },
  };
  return { handle, issues };
}

interface EnginePresentation {
  readonly resolution: EngineTessellation;
  readonly includeEdges: boolean;
  /** Pictures also show what the model marks for looking at. */
  readonly includeMarked: boolean;
  /**
   * The value of $preview that the model sees.
   */
  readonly isPreview: boolean;
}

type Model = SourceBundle & Pick<PlovaniteHandle, 'entryPath' | 'parameters'>;

async function renderModel(
  { source, files, binaryFiles, entryPath, parameters }: Model,
  { resolution, includeEdges, includeMarked, isPreview }: EnginePresentation,
  { name, phase }: { readonly name: string; readonly phase: string },
  { tracer }: KernelRuntime,
  { backend, libraryTrace }: PlovaniteContext,
): Promise<RenderResult> {
  const span = tracer.startSpan(name, { phase, includeEdges });
  try {
    // The defaults are read on each run, since renderParameters leaves out values equal to them
    // and so lets an included file override them.
    const { defaultParameters } = readParameters(source, backend);
    const rendered = await backend.renderToGlb(source, {
      entryPath,
      files,
      binaryFiles,
      parameters: renderParameters(parameters, resolution, defaultParameters),
      includeEdges,
      includeMarked,
      isPreview,
      checkpoint: checkAbort,
    });
    assertExport(rendered);
    return rendered;
  } finally {
    libraryTrace.emitSummary();
    span.end();
  }
}

function assertExport({ bytes }: RenderResult): void {
  // The check is on the bytes, not on the issues: a model with faults still passes if the engine
  // produced a GLB.
  if (isGlb(bytes)) return;
  const message = 'The OpenSCAD engine gave no model.';
  throw new KernelBuildError([
    { message, code: 'KERNEL_BINDING_FAILED', type: 'kernel', severity: 'error' },
  ]);
}

async function completeGlb(bytes: Uint8Array): Promise<Uint8Array> {
  // The topology is added last, to the bytes that already have their final materials.
  return addPlovaniteTopology(await markClosedGlbMeshesSingleSided(bytes));
}

async function render(
  { handle, options, content }: KernelRenderRequest<PlovaniteHandle>,
  runtime: KernelRuntime,
  context: PlovaniteContext,
): Promise<KernelRenderResult> {
  // The time covers reused pictures too, where it is close to zero.
  const start = performance.now();
  const { tessellation } = options as MeshViewOptions;
  const shown = await renderHandle(
    handle,
    { tessellation, includeEdges: content?.includeEdges === true },
    runtime,
    context,
  );
  return {
    content: shown.glb,
    issues: shown.issues,
    tessellation: createPlovaniteTessellationReport(
      shown.resolution,
      shown.counts,
      performance.now() - start,
    ),
  };
}

interface Presentation {
  readonly tessellation: TessellationRequest | undefined;
  readonly includeEdges: boolean;
  /** Models may draw something else for a picture than for a file. */
  readonly isForFile?: boolean;
}

/** Gives the picture of the evaluation where that is what is asked for. */
async function renderHandle(
  handle: PlovaniteHandle,
  { tessellation, includeEdges, isForFile = false }: Presentation,
  runtime: KernelRuntime,
  context: PlovaniteContext,
) {
  // Included files count as well, since each of them may read $preview or set the resolution.
  const sources = [handle.source, ...handle.files.values()];
  // A file is rendered with $preview false only when some source mentions the name. It is a plain
  // text search, so a mention in a comment counts too and costs at most a further render. Without
  // a mention both modes give the same shapes, and an export may use the picture.
  const isPreview = !isForFile || !sources.some((text) => text.includes('$preview'));
  const resolution = resolvePlovaniteRequest({
    tessellation,
    laneDefault: 'medium',
    diagonal: handle.diagonal,
    isScriptOwned: scriptOwnedResolution(sources),
  });
  const isAsShown =
    isPreview && !includeEdges && resolutionKey(resolution) === handle.previewGlbTessellation;
  // A picture that contains marked shapes can't serve as a file, even if all else agrees. It is
  // then rendered again with includeMarked false.
  if (isAsShown && !(isForFile && hasMarked(handle.previewGlb))) {
    return { glb: handle.previewGlb, resolution, issues: handle.issues, counts: handle.stats };
  }
  const span = {
    name: `plovanite.export-3d-${includeEdges ? 'edges' : 'plain'}`,
    phase: 'serializingGeometry',
  };
  const presentation = { resolution, includeEdges, includeMarked: !isForFile, isPreview };
  const rendered = await renderModel(handle, presentation, span, runtime, context);
  // The comparison with the evaluation matters: a model that was empty there too is not blamed on
  // $preview.
  if (rendered.triangleCount === 0 && handle.stats.triangleCount > 0) throw drawnForPictureOnly();
  return {
    glb: await completeGlb(rendered.bytes),
    resolution,
    issues: collectIssues(rendered, handle.source, handle.entryPath),
    counts: rendered,
  };
}

function drawnForPictureOnly(): KernelBuildError {
  const message =
    'The model draws its shapes only where $preview is true, as in the picture. In files it is false, so nothing is left.';
  return new KernelBuildError([{ message, code: 'RUNTIME', type: 'kernel', severity: 'error' }]);
}

/** A model with faults may be looked at, but what is made from it would lack a part. */
async function exportModel(
  { exportId, handle, options, content }: KernelExportRequest<PlovaniteHandle>,
  runtime: KernelRuntime,
  context: PlovaniteContext,
): Promise<KernelExportResult> {
  if (exportId !== 'glb') {
    throw new Error(
      `Export format '${exportId}' is not supported by OpenSCAD models. Supported formats: glb.`,
    );
  }
  const { tessellation, coordinateSystem, unit } = options as MeshExportOptions;
  const includeEdges = content?.includeEdges === true;
  const { glb, issues } = await renderHandle(
    handle,
    { tessellation, includeEdges, isForFile: true },
    runtime,
    context,
  );
  // The issues are those of the render behind this file, which may differ from the handle's if
  // $preview changed what was drawn. Warnings don't stop the export and are returned with it.
  if (issues.some(({ severity }) => severity === 'error')) throw new KernelBuildError(issues);
  // Axes and unit are applied to a finished GLB, so neither plays a part in whether the picture
  // can be reused.
  const bytes = await transformGltfExportBytes(glb, {
    format: 'glb',
    coordinateSystem,
    unit,
    preserveMeshTopology: true,
  });
  return { files: [createExportFile('glb', 'model.glb', bytes)], issues };
}
