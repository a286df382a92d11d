/*
 * Loads a model's module, runs its function, and turns the shapes it returns into a GLB for a view
 * or an export. The functions share the context that initialize returns: the wrapped library, and
 * withSegments, which runs work under a segment count and tells whether the count mattered. The
 * handle from evaluate has the parts and, unless the model returned nothing, the program that made
 * them. With it, render and the export can get the parts at another count.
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
import {
  createExportFile,
  createModelIssue,
  createNothingReturnedIssue,
  describeModelModule,
  loadModelModule,
  runMain,
  type ModelExports,
} from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { withAdvice } from './advice.ts';
import { JscadBuildError } from './build-error.ts';
import { withDefaultSegments, type SegmentedModeling } from './default-segments.ts';
import { withSoundExtrusions } from './extruded-paths.ts';
import { kernelId } from './identity.ts';
import { withSoundBooleans } from './joined-lines.ts';
import { loadModeling } from './modeling.ts';
import { registerJscadModules } from './modules.ts';
import { declareParameters } from './parameters.ts';
import { createPartsGlb } from './parts-glb.ts';
import { normalizeJscadParts, type JscadHandle } from './parts.ts';
import { describedWithCircles, partsAt } from './program.ts';
import { prepareReading } from './required-files.ts';
import { resolveJscadTessellation } from './tessellation.ts';
import { withUnknownLettersTold } from './unknown-letters.ts';
import { withWholeFiles } from './whole-files.ts';

export { deserializeHandle, serializeHandle } from './snapshot.ts';
/**
 * "export" is a reserved word, so no function can be declared by that name.
 */
export { exportModel as export };

export async function initialize(
  _options: unknown,
  runtime: KernelRuntime,
): Promise<SegmentedModeling> {
  // The check for lines comes last, so it sees the operands before the Booleans that it wraps.
  const sound = withSoundBooleans(withWholeFiles(withSoundExtrusions(await loadModeling())));
  const context = withDefaultSegments(withUnknownLettersTold(sound));
  registerJscadModules(runtime, context.modeling);
  runtime.logger.debug('JSCAD kernel initialized');
  return context;
}

export async function describe(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  { withSegments }: SegmentedModeling,
) {
  await prepareReading();
  let module: ModelExports | undefined;
  // No count is set here, so circles without one get the default, and followsDetail tells whether
  // there were such circles.
  const { result: described, followsDetail } = await withSegments(undefined, () =>
    describeModelModule({ kernelId, entryPath }, runtime, (exports) => {
      module = exports;
      return declareParameters(exports);
    }),
  );
  // A later evaluation may get this module without loading it again and would miss the circles
  // made at its top level, so they are noted by its exports.
  if (module && followsDetail) describedWithCircles.add(module);
  if (described.success) return described;
  return { ...described, issues: described.issues.map(withAdvice) };
}

const noShapesIssue: KernelIssue = {
  message: 'The model returned no solid, outline or path. Its function must return one, or a list.',
  code: 'GEOMETRY_INVALID',
  type: 'kernel',
  severity: 'warning',
  details: { producer: { kernelId } },
};

export async function evaluate(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  { modeling, withSegments }: SegmentedModeling,
): Promise<KernelEvaluateResult<JscadHandle>> {
  // Models require files synchronously, so the reader must be ready before the module loads.
  await prepareReading();
  const { result: model, followsDetail: isLoadedOpen } = await withSegments(undefined, () =>
    loadModelModule({ kernelId, entryPath }, runtime),
  );
  if (!model.success) throw new JscadBuildError(model.issues.map(withAdvice));
  const { exports, code, ...run } = model.data;
  try {
    const { result: returned, followsDetail: isBuiltOpen } = await withSegments(undefined, () =>
      runMain(exports, parameters, runtime.signal),
    );
    if (returned === undefined || returned === null) {
      // There is no program in this handle, so later requests don't run the model again.
      return { handle: { parts: [] }, issues: [createNothingReturnedIssue(kernelId)] };
    }
    const parts = normalizeJscadParts(returned, modeling);
    // Circles may have been made in main, while the module loaded just now, or when describe
    // loaded it. Any of these makes the parts depend on the count.
    const followsDetail = isBuiltOpen || isLoadedOpen || describedWithCircles.has(exports);
    const issues = parts.length === 0 ? [noShapesIssue] : [];
    return { handle: { parts, program: { code, parameters, followsDetail } }, issues };
  } catch (error) {
    // This also covers faults in what main returned, such as a list that holds itself.
    const issue = withAdvice(createModelIssue(error, { kernelId, code, ...run }));
    throw new JscadBuildError([issue], { cause: error });
  }
}

export async function render(
  { handle, options, content }: KernelRenderRequest<JscadHandle>,
  runtime: KernelRuntime,
  context: SegmentedModeling,
): Promise<KernelRenderResult> {
  // The time includes a new run of the model, where the count asks for one.
  const start = performance.now();
  const tessellation = resolveJscadTessellation((options as MeshViewOptions).tessellation);
  const parts = await partsAt(handle, tessellation.segments, runtime, context);
  const { glb, issues, triangles, vertices } = createPartsGlb(context.modeling, parts, {
    includeEdges: content?.includeEdges === true,
  });
  // Parts without a program stay as they are, so it would be wrong to report the tessellation that
  // was asked for.
  if (!handle.program) return { content: glb, issues };
  const elapsed = performance.now() - start;
  return { content: glb, issues, tessellation: { ...tessellation, triangles, vertices, elapsed } };
}

async function exportModel(
  { exportId, handle, options, content }: KernelExportRequest<JscadHandle>,
  runtime: KernelRuntime,
  context: SegmentedModeling,
): Promise<KernelExportResult> {
  // Refused before the parts are fetched, so that an unknown format doesn't run the model.
  if (exportId !== 'glb') {
    throw new Error(
      `Export format '${exportId}' is not supported by JSCAD. Supported formats: glb.`,
    );
  }
  const { tessellation, coordinateSystem, unit } = options as MeshExportOptions;
  // Resolved from the export's own options, so a file may have another count than the view.
  const { segments } = resolveJscadTessellation(tessellation);
  const parts = await partsAt(handle, segments, runtime, context);
  const { glb, issues } = createPartsGlb(context.modeling, parts, {
    coordinateSystem,
    unit,
    includeEdges: content?.includeEdges === true,
  });
  return { files: [createExportFile('glb', 'model.glb', glb)], issues };
}
