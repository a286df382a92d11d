/*
 * Turns a model's source into meshed shapes and hands them out as a view or as files. Set-up
 * yields a context with a map of runtimes and a set of author resources, which evaluations then
 * work with. Evaluation loads the model module, runs its main function, meshes the shapes it
 * returned and packs them into a handle, along with any resources, region and mechanism. Rendering
 * and exporting start from that handle instead of loading the model again. Refusals raised here
 * leave as GranulithBuildError, which carries a list of issues.
 */
import { untilAborted } from '@zorlen/core';
import { writeGlb, writeGltfJson } from '@zorlen/gltf';
import { readMechanismExport } from '@zorlen/kinematics';
import type {
  KernelEvaluateRequest,
  KernelEvaluateResult,
  KernelExportRequest,
  KernelExportResult,
  KernelRenderRequest,
  KernelRenderResult,
  KernelRuntime,
  KernelSourceRequest,
} from '@zorlen/runtime';
import {
  createExportFile,
  createNothingReturnedIssue,
  describeModelModule,
  loadModelModule,
  runMain,
} from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { version, writeStl } from '@zorlen/voxels';
import { readShapes } from './authored-shapes.ts';
import { GranulithBuildError } from './build-error.ts';
import { kernelId } from './identity.ts';
import { createGranulithIssue } from './issues.ts';
import { resolveGranulithMeshing } from './meshing.ts';
import { registerGranulithModules } from './modules.ts';
import {
  geometryOptionsSchema,
  type GltfExportOptions,
  kernelOptionsSchema,
  type KernelOptions,
  type StlExportOptions,
} from './options.ts';
import { declareParameters, resolveVoxelSize } from './parameters.ts';
import { checkRegion } from './region.ts';
import {
  findThreadObstacle,
  logSessionMemory,
  recycleRuntime,
  releaseAll,
  startRuntime,
  type GranulithKernelContext,
} from './runtimes.ts';
import { createScene } from './scene.ts';
import { meshShapes, type GranulithHandle, type GranulithShape } from './shapes.ts';
import { stlFilenames } from './stl-names.ts';

export { deserializeHandle, serializeHandle } from './snapshot.ts';
/**
 * "export" is a reserved word, so the function is declared under another name and renamed here.
 */
export { exportModel as export, releaseAll as onDispose };

export function initialize(
  given: Partial<KernelOptions> | undefined,
  runtime: KernelRuntime,
): GranulithKernelContext {
  const options = kernelOptionsSchema.parse(given ?? {});
  const context = { ...options, runtimes: new Map(), authorResources: new Set<never>() };
  registerGranulithModules(runtime, context);
  const variant = `Granulith fast-lane WASM variant: ${options.wasm}`;
  // False when the serial build was asked for, so threads are looked into only if they are wanted.
  // The text of an obstacle ends up in the log line below.
  const obstacle = options.wasm === 'threads' && findThreadObstacle();
  if (!obstacle) {
    runtime.logger.log(variant);
    return context;
  }
  runtime.logger.log(`${variant} (multi-threaded build unavailable: ${obstacle})`);
  // The copy is shallow: it holds the same map and the same set as the context the modules were
  // registered with. Resources that toMesh adds later are therefore found through this copy too.
  return { ...context, wasm: 'serial' };
}

export function describe({ entryPath }: KernelSourceRequest, runtime: KernelRuntime) {
  return describeModelModule({ kernelId, entryPath }, runtime, declareParameters);
}

export async function evaluate(
  { entryPath, parameters, options }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: GranulithKernelContext,
): Promise<KernelEvaluateResult<GranulithHandle>> {
  const { signal, logger } = runtime;
  const { lane, meshAdaptivity, region } = geometryOptionsSchema.parse(options ?? {});
  // Runs before the model is loaded and a runtime is started, so a refused combination of lane and
  // adaptivity costs neither. It also lies outside the try block, so its error is passed on
  // without being formatted again.
  const meshing = resolveGranulithMeshing({ meshAdaptivity, lane, version });
  const model = await loadModelModule({ kernelId, entryPath }, runtime);
  if (!model.success) throw new GranulithBuildError(model.issues);
  const { exports, ...run } = model.data;
  const formatError = (error: unknown) => createGranulithIssue(error, run);
  // The exact lane takes the serial build whatever the kernel options say; only the fast lane
  // follows context.wasm.
  const artifact = lane === 'fast' ? context.wasm : 'serial';
  const mesher = startRuntime(context, artifact);
  try {
    const voxelSize = resolveVoxelSize(parameters);
    const returned = await runMain(exports, parameters, signal);
    // A model that returns nothing still evaluates: the handle is empty and an issue tells why.
    // The finally block runs on this path as well.
    if (returned === undefined || returned === null) {
      return { handle: { shapes: [] }, issues: [createNothingReturnedIssue(kernelId)] };
    }
    const { shapes, givenNames, resources } = readShapes(returned);
    const meshed = await meshShapes(shapes, {
      ...meshing,
      runtime: mesher,
      voxelSize,
      lane,
      region,
      signal,
    });
    // The mechanism is read from a deep copy of the parameters, so changes made to them there
    // don't reach the object that main was given.
    const reading = readMechanismExport({
      module: exports,
      parameters: structuredClone(parameters),
      kernelId,
      givenNames,
      formatError,
    });
    const { mechanism, issues } = await untilAborted(reading, signal);
    // Optional members are left out rather than set to undefined. Mechanism issues are stored on
    // the handle as well as returned, because an export sees only the handle and has to report
    // them again.
    const handle = {
      ...meshed,
      ...(resources && { resources }),
      ...(region && { region }),
      ...(mechanism !== undefined && { mechanism }),
      ...(issues.length > 0 && { mechanismIssues: issues }),
    };
    return { handle, issues };
  } catch (error) {
    throw new GranulithBuildError([formatError(error)], { cause: error });
  } finally {
    const { memory } = mesher;
    logSessionMemory(logger, memory, artifact);
    // Checked after success and failure alike, and strictly: with the default limit of 268435456
    // bytes, a runtime at exactly that size stays and one byte more replaces it. The await holds
    // back the result or the error until the recycling is done.
    if (memory.totalBytes > context.recycleHeapBytes) {
      const reason = `it has needed ${memory.totalBytes} bytes`;
      await recycleRuntime(context, logger, { artifact, reason });
    }
  }
}

/** Views show the mesh of the evaluation: its voxel size is a parameter, and no other detail is asked for. */
export function render({
  handle,
  content: asked,
}: KernelRenderRequest<GranulithHandle>): KernelRenderResult {
  const issues: KernelIssue[] = [];
  const scene = createScene(handle, {
    includeTopology: asked?.includeTopology === true,
    // Adds to the one array that is returned below, so what the scene reports reaches the caller
    // along with the content.
    onIssues: (found) => issues.push(...found),
  });
  const { tessellation } = handle;
  return { content: writeGlb(scene), ...(tessellation && { tessellation }), issues };
}

async function exportModel({
  exportId,
  handle,
  options,
  content,
}: KernelExportRequest<GranulithHandle>): Promise<KernelExportResult> {
  // The cast checks nothing at run time. Region and lane are read here because both option types
  // have them; the other options wait until the format is known.
  const { region, lane } = options as GltfExportOptions | StlExportOptions;
  const cropNotice = checkRegion(region, handle.region, exportId);
  // A new array, since the scene's issues are pushed onto it. Pushing onto the handle's own list
  // would make it grow with each export.
  const issues = [...(handle.mechanismIssues ?? [])];
  switch (exportId) {
    case 'glb':
    case 'gltf': {
      // Both the requested lane and the lane of each shape must be exact. Asking for "exact"
      // doesn't help a handle that was evaluated with fast shapes, as their triangles already
      // exist. A handle without shapes passes this test, while the STL branch refuses it.
      if (lane === 'fast' || handle.shapes.some((shape) => shape.lane === 'fast')) {
        throw refusal(
          'REPRESENTATION_UNSUPPORTED',
          `The ${exportId} export takes only shapes of the exact lane, whose bytes are always the same. Export with lane: 'exact', or as STL.`,
        );
      }
      const write = exportId === 'glb' ? writeGlb : writeGltfJson;
      const { coordinateSystem, unit } = options as GltfExportOptions;
      const scene = createScene(handle, {
        coordinateSystem,
        unit,
        includeTopology: content?.includeTopology === true,
        onIssues: (found) => issues.push(...found),
      });
      const files = [createExportFile(exportId, `model.${exportId}`, write(scene))];
      // The lists are joined only after the scene has been created and written, so issues found on
      // the way are included.
      return { files, issues: [...issues, ...cropNotice] };
    }
    case 'stl': {
      const files = writeStlFiles(handle.shapes, options as StlExportOptions);
      return { files, issues: [...issues, ...cropNotice] };
    }
    default:
      throw refusal(
        'KERNEL_CAPABILITY_MISSING',
        `Unsupported Granulith export format: ${exportId}.`,
      );
  }
}

/**
 * Writes one file for each shape, in the order of the shapes.
 */
function writeStlFiles(
  shapes: readonly GranulithShape[],
  { unit, scale, offset, lane: accepted }: StlExportOptions,
) {
  if (shapes.length === 0) {
    throw refusal('GEOMETRY_INVALID', 'The model has no shapes, and STL files need some.');
  }
  // Names are worked out for all shapes together and matched by index below, so the list must keep
  // the length and order of the shapes.
  const names = stlFilenames(shapes.map(({ name }) => name));
  return shapes.map(({ vertices, triangles, lane }, index) => {
    // A file counts as exact only if both the request and the shape are. A fast shape in an export
    // that asks for "exact" is thus written as fast, with acceptLane set, instead of being refused
    // as for glTF.
    const isFast = accepted === 'fast' || lane === 'fast';
    const acceptance = isFast ? { acceptLane: 'fast' as const } : {};
    const options = { unit: unit.length, scale, offset, ...acceptance };
    const bytes = writeStl(vertices, triangles, options, isFast ? 'fast' : 'exact');
    return createExportFile('stl', names[index]!, bytes);
  });
}

/**
 * Returns the error and leaves the throw to the caller, where the compiler can see that the branch
 * ends.
 */
function refusal(code: KernelIssue['code'], message: string): GranulithBuildError {
  const details = { producer: { kernelId } };
  return new GranulithBuildError([{ message, code, type: 'runtime', severity: 'error', details }]);
}
