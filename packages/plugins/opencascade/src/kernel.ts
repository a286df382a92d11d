/*
 * Holds the operations that the runtime calls on a model: describing, evaluating, rendering,
 * exporting and disposing. Evaluation runs a script inside the native scope and keeps its shapes
 * as a handle, which rendering and exporting read until disposeHandle releases it. Model code gets
 * the traced instance, while meshing and file writing use the raw one. Failures leave as
 * OcctBuildError with readable issues, formatted by runOcMain for models and by withNativeIssues
 * for the kernel's own work.
 */
import { untilAborted } from '@zorlen/core';
import { createEmptyGlb } from '@zorlen/gltf';
import {
  createModelWarning,
  describeOcctModel,
  errorContextOf,
  formatOcRuntimeError,
  occtExplicitTessellationDefaults,
  type OpenCascadeInstance,
} from '@zorlen/opencascade';
import type { StepExportOptions } from '@zorlen/opencascade/step-options';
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
  beginMain,
  createExportFile,
  loadModelModule,
  toVmEntryPath,
  type ModelModule,
} from '@zorlen/runtime/kernel-services';
import { OcctBuildError } from './build-error.ts';
import type { OpencascadeContext } from './context.ts';
import { kernelId } from './identity.ts';
import { renderShapesTessellated } from './shape-glb.ts';
import {
  normalizeShapes,
  releaseShapeEntries,
  retainShapeEntries,
  type OpencascadeHandle,
} from './shapes.ts';
import { exportOpencascadeStep } from './step.ts';
import type { StlExportOptions } from './stl-options.ts';
import { exportOpencascadeStl } from './stl.ts';

export { initialize } from './context.ts';
export { deserializeHandle, serializeHandle } from './snapshot.ts';
/**
 * A function cannot be declared with the reserved word export as its name, so it is renamed here.
 */
export { exportModel as export };

export function describe(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  { occt, scope }: OpencascadeContext,
) {
  return describeOcctModel({ kernelId, entryPath }, runtime, {
    oc: occt,
    scope,
    parameters: { id: 'urn:zorlen:opencascade:parameters', name: 'OpenCascadeParameters' },
  });
}

export function evaluate(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: OpencascadeContext,
): Promise<KernelEvaluateResult<OpencascadeHandle>> {
  const { logger } = runtime;
  const warnOfEmptyModel = (reason: string) =>
    logger.warn(`createGeometry returning empty: ${reason}`, {
      data: { filePath: toVmEntryPath(entryPath) },
    });

  // Loading happens inside the scope too, so objects that a script makes at its top level are
  // covered. The shapes must be retained before the scope ends, because the handle is used after
  // it.
  return context.scope.run(async () => {
    const model = await loadModelModule({ kernelId, entryPath }, runtime);
    if (!model.success) throw new OcctBuildError(model.issues);
    const { exports } = model.data;
    // A default export wins by being present, whatever its value: with "export default 5" a main
    // beside it is not tried.
    const main = 'default' in exports ? exports['default'] : exports['main'];
    if (typeof main !== 'function') {
      warnOfEmptyModel('main-function-not-found');
      const message =
        'The model exports no function. Write "export default" before the one that returns its shapes.';
      return { handle: [], issues: [createModelWarning(kernelId, message)] };
    }
    const runMain = async () => {
      const returned: unknown = await main(context.oc, beginMain(parameters));
      // Normalizing belongs to the run, so a bad colour or opacity is reported in the same way as
      // an error thrown by the model.
      return normalizeShapes(returned, context);
    };
    const { entries, issues } = await runOcMain(runMain, model.data, runtime, context);
    if (entries.length === 0) warnOfEmptyModel('main-returned-no-shapes');
    return { handle: retainShapeEntries(entries), issues };
  });
}

async function runOcMain<Result>(
  runMain: () => Promise<Result>,
  model: ModelModule,
  { tracer, signal }: KernelRuntime,
  { occt, tracingSummary }: OpencascadeContext,
): Promise<Result> {
  const span = tracer.startSpan('opencascade.run-main', { phase: 'computingGeometry' });
  try {
    // The await is needed: if the promise were returned as it is, the catch would miss its
    // rejection and the span would end too early.
    return await untilAborted(runMain(), signal); // a model may wait for what never comes
  } catch (error) {
    const issue = formatOcRuntimeError(error, occt, errorContextOf(model));
    throw new OcctBuildError([issue], { cause: error });
  } finally {
    span.end();
    // Flushed after a failure as well, so the calls that led up to it are still summarized.
    tracingSummary.flush();
  }
}

export function render(
  { handle, options, content }: KernelRenderRequest<OpencascadeHandle>,
  { tracer }: KernelRuntime,
  context: OpencascadeContext,
): KernelRenderResult {
  // Nothing is meshed for an empty model, so the result has no tessellation figures.
  if (handle.length === 0) return { content: createEmptyGlb() };
  const { tessellation } = options as MeshViewOptions;
  const span = tracer.startSpan('opencascade.mesh-to-gltf', {
    shapeCount: handle.length,
    phase: 'computingGeometry',
  });
  try {
    return withNativeIssues(context, (oc) =>
      renderShapesTessellated(oc, handle, {
        request: { tessellation, explicitDefaults: occtExplicitTessellationDefaults.preview },
        includeEdges: content?.includeEdges === true,
      }),
    );
  } finally {
    span.end();
  }
}

function exportModel(
  { exportId, handle, options, content }: KernelExportRequest<OpencascadeHandle>,
  { tracer }: KernelRuntime,
  context: OpencascadeContext,
): KernelExportResult | Promise<KernelExportResult> {
  if (exportId === 'step') {
    // The scope's run is asynchronous, which is why this export gives a promise while the others
    // return their result directly.
    return context.scope.run(async () =>
      withNativeIssues(context, (oc) =>
        exportOpencascadeStep(oc, handle, { tracer, options: options as StepExportOptions }),
      ),
    );
  }
  return withNativeIssues(context, (oc) => {
    if (exportId === 'stl') return exportOpencascadeStl(oc, handle, options as StlExportOptions);
    // What remains besides the tessellation is passed on as it is. It is spread first, so the
    // request and includeEdges set below take precedence.
    const { tessellation, ...axes } = options as MeshExportOptions;
    const { content: glb, issues } = renderShapesTessellated(oc, handle, {
      ...axes,
      request: { tessellation, explicitDefaults: occtExplicitTessellationDefaults.export },
      includeEdges: content?.includeEdges === true,
    });
    return { files: [createExportFile('glb', 'model.glb', glb)], issues };
  });
}

/** Tells what went wrong in OpenCascade, which throws nothing that others could read. */
function withNativeIssues<Result>(
  { occt }: OpencascadeContext,
  work: (oc: OpenCascadeInstance) => Result,
): Result {
  // The work has to be synchronous: a promise would be returned before it settles, and its
  // rejection would not be formatted here.
  try {
    return work(occt);
  } catch (error) {
    // No model is at hand, so unlike in runOcMain the issue is formatted without an error context.
    throw new OcctBuildError([formatOcRuntimeError(error, occt)], { cause: error });
  }
}

/**
 * The counterpart of retainShapeEntries in evaluate; the handle must not be rendered or exported
 * afterwards.
 */
export function disposeHandle({ handle }: { readonly handle: OpencascadeHandle }): void {
  releaseShapeEntries(handle);
}

/**
 * Gives back the hold that initialize took on the engine.
 */
export function onDispose({ releaseEngine }: OpencascadeContext): void {
  releaseEngine();
}
