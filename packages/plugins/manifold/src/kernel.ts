/*
 * Carries out the kernel's operations for Manifold models: describing, evaluating, rendering and
 * exporting them. Initializing loads the library once and registers its modules, and the context
 * that it returns goes to each later operation. Evaluating and describing run a model's text
 * alone, since the detail of circles is set on the shared library. An evaluation leaves a GLB and
 * a program; views and exports take both and ask for the model at their own detail. The size of
 * each finished build is kept by its path and decides the detail of the next one.
 */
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
  MeshViewOptions,
} from '@zorlen/runtime';
import { createEmptyGlb } from '@zorlen/gltf';
import {
  createExportFile,
  createKernelLibraryTracer,
  createModelIssue,
  createNothingReturnedIssue,
  declareDefaultParameters,
  describeModelModule,
  extractDefaultParameters,
  loadModelModule,
  registerKernelModule,
  retireModule,
  type ModelExports,
} from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { ManifoldBuildError } from './build-error.ts';
import { glbAt } from './glb-at.ts';
import type { ManifoldHandle } from './handle.ts';
import { kernelId, libraryPackage } from './identity.ts';
import { loadLibrary } from './library.ts';
import type { ManifoldOptions } from './options.ts';
import { withProjectFiles, type FilesOfRun } from './project-files.ts';
import { openRadiiOf, runAlone, runMain, setDetail, type ManifoldContext } from './run.ts';
import { createGlbFromManifoldOutput, drawEdges, orientManifoldGlb } from './scene-glb.ts';
import { createRootModule, createSceneModule, sceneSettings } from './scene-module.ts';
import { mediumDetailOf, resolveManifoldTessellation } from './tessellation.ts';

export { deserializeHandle, serializeHandle } from './handle.ts';
export { exportModel as export };

export async function initialize(
  { wasmUrl, libraryTracing = 'off' }: ManifoldOptions = {},
  runtime: KernelRuntime,
): Promise<ManifoldContext> {
  const library = await loadLibrary(wasmUrl);
  const libraryTrace = createKernelLibraryTracer({
    library: createSceneModule(library),
    tracer: runtime.tracer,
    mode: libraryTracing,
    policy: { name: kernelId },
    defaultScope: 'kernel-setup',
  });
  const { name } = libraryPackage;
  registerKernelModule(runtime, {
    name,
    exports: createRootModule(library),
    package: libraryPackage,
    globalName: 'manifold3d',
  });
  registerKernelModule(runtime, {
    name: `${name}/manifoldCAD`,
    exports: libraryTrace.tracedLibrary,
    package: libraryPackage,
    globalName: 'manifoldCAD',
    globalMembers: sceneSettings,
  });
  runtime.logger.debug(`Manifold kernel initialized, library tracing: ${libraryTracing}`);
  // The diagonals start empty, so the first build of a path has no size to choose its detail from.
  return { library, libraryTrace, diagonals: new Map() };
}

const parametersIdentity = { id: 'urn:zorlen:manifold:parameters', name: 'ManifoldParameters' };

export function describe(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  { library }: ManifoldContext,
) {
  const describeModel = (services: KernelRuntime) =>
    describeModelModule({ kernelId, entryPath }, services, (exports) => {
      // Only the defaults are needed here, and they are read from the exports after their solids
      // are gone.
      retireModule(exports); // the solids that it made as it loaded are freed now
      return declareDefaultParameters(extractDefaultParameters(exports), parametersIdentity);
    });
  return runAlone(library, () => withProjectFiles(entryPath, runtime, library, describeModel));
}

export function evaluate(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: ManifoldContext,
): Promise<KernelEvaluateResult<ManifoldHandle>> {
  const { library, diagonals } = context;
  const build = async (services: KernelRuntime, { known, warnings }: FilesOfRun) => {
    // Views ask for this detail, which depends on the model's size. With the size of the last build, the view of this one
    // mostly needs no run of its own.
    const detail = mediumDetailOf(diagonals.get(entryPath));
    // This comes before the model is loaded, because a module may already make round solids at its
    // top level.
    setDetail(library, detail);
    const model = await loadModelModule({ kernelId, entryPath }, services);
    // These issues are complete, so they are thrown outside the try below, which would wrap them
    // in another issue.
    if (!model.success) throw new ManifoldBuildError(model.issues);
    const { exports, code, ...run } = model.data;
    try {
      const output = await runMain(exports, parameters, runtime.signal, context);
      const { glb, ...measurements } = await createGlbFromManifoldOutput(output, library);
      // Only a build that got this far sets the size, so a failed one leaves that of the last good
      // build.
      diagonals.set(entryPath, measurements.diagonal);
      // This is all that is needed to make the model again. The path is left out, not set to
      // undefined, when no files are known, since the snapshot's schema takes it only as a string
      // or not at all.
      const program = {
        code,
        ...(known.size > 0 && { entryPath }),
        parameters,
        detail,
        ...openRadiiOf(library),
        ...measurements,
      };
      const issues = [...warnings].map(aboutFile);
      // An empty list is no mistake and gets no warning; only undefined and null do.
      if (output === undefined || output === null) issues.push(nothingReturned(exports));
      return { handle: { glb, program }, ...(issues.length > 0 && { issues }) };
    } catch (error) {
      throw new ManifoldBuildError([createModelIssue(error, { kernelId, code, ...run })], {
        cause: error,
      });
    } finally {
      // The calls are reported after a failed run too.
      context.libraryTrace.emitSummary();
    }
  };
  return runAlone(library, () => withProjectFiles(entryPath, runtime, library, build));
}

function aboutFile(message: string): KernelIssue {
  return { message, code: 'GEOMETRY_INVALID', type: 'kernel', severity: 'warning' };
}

/** Some editors save the shapes as a constant, which is easily left without the words that return it. */
function nothingReturned({ default: byDefault, main, result }: ModelExports): KernelIssue {
  const issue = createNothingReturnedIssue(kernelId);
  // The hint fits only when "result" is the one thing exported; with a default export or a main
  // function, that function itself returned nothing.
  if ((byDefault ?? main) !== undefined || result === undefined) return issue;
  return { ...issue, message: 'The model returned nothing. Write "export default result".' };
}

export async function render(
  { handle: { glb, program }, options }: KernelRenderRequest<ManifoldHandle>,
  runtime: KernelRuntime,
  context: ManifoldContext,
): Promise<KernelRenderResult> {
  // Without a program the model can't be made at another detail, so its bytes are shown as they
  // are.
  if (!program) return { content: orEmptyGlb(glb) };
  const start = performance.now();
  const { tessellation } = options as MeshViewOptions;
  const detail = resolveManifoldTessellation(tessellation, program.diagonal);
  const shown = await glbAt({ glb, program }, detail, runtime, context);
  // The counts belong to the GLB that is shown, which may have another detail than the evaluated
  // one.
  const { triangles, vertices } = shown;
  const elapsed = performance.now() - start;
  return {
    content: orEmptyGlb(shown.glb),
    tessellation: { ...detail, triangles, vertices, elapsed },
    issues: [],
  };
}

async function exportModel(
  { exportId, handle: { glb, program }, options, content }: KernelExportRequest<ManifoldHandle>,
  runtime: KernelRuntime,
  context: ManifoldContext,
): Promise<KernelExportResult> {
  // This stands before the check of the format, so an empty model gives an empty GLB whatever
  // format is asked for.
  if (glb.length === 0) {
    return { files: [createExportFile('glb', 'model.glb', orEmptyGlb(glb))] };
  }
  if (exportId !== 'glb') {
    throw new Error(
      `Export format '${exportId}' is not supported by Manifold. Supported formats: glb.`,
    );
  }
  const { tessellation, coordinateSystem, unit } = options as MeshExportOptions;
  // Without a program the size is unknown, which NaN stands for.
  const detail = resolveManifoldTessellation(tessellation, program?.diagonal ?? NaN);
  const source = program ? await glbAt({ glb, program }, detail, runtime, context) : { glb };
  // Edges are drawn before the model is turned and scaled, so that they go through the same change
  // as the surfaces.
  const drawn = content?.includeEdges ? await drawEdges(source.glb, context.library) : source.glb;
  const bytes = orientManifoldGlb(drawn, { coordinateSystem, unit });
  return { files: [createExportFile('glb', 'model.glb', bytes)] };
}

/**
 * A handle keeps no bytes for an empty model, but whoever opens the result needs a valid file.
 */
function orEmptyGlb(glb: Uint8Array): Uint8Array {
  return glb.length === 0 ? createEmptyGlb() : glb;
}
