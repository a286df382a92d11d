/*
 * Turns the shapes of a handle into an SVG document, binary or JSON glTF, or a STEP model. Preview
 * and mesh export share one path: it tessellates the solids, builds a scene from the triangles and
 * looks for an issue in each solid, with other default tessellation for each use. Both entry
 * points run inside a wrapper that turns failures into build errors. The context passed in holds
 * the engine, the mesh memo and the epochs, which the disposal functions at the end give up again.
 */
import { createEmptyGlb, writeGlb, writeGltfJson, type VertexTransformOptions } from '@zorlen/gltf';
import { createShapeScene, visibleTrianglesOf } from '@zorlen/gltf/shape-scene';
import {
  findShapeIssue,
  formatOcRuntimeError,
  occtExplicitTessellationDefaults,
  type OcctTessellationRequest,
} from '@zorlen/opencascade';
import type {
  KernelExportRequest,
  KernelExportResult,
  KernelRenderRequest,
  KernelRenderResult,
  KernelRuntime,
  MeshExportOptions,
  MeshViewOptions,
  RuntimeContent,
} from '@zorlen/runtime';
import { checkAbort, createExportFile } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { ReplicadBuildError } from './build-error.ts';
import type { ReplicadContext } from './context.ts';
import type { ReplicadHandle } from './handle.ts';
import { kernelId } from './identity.ts';
import { renderSvgDocument } from './render/drawings.ts';
import { renderTessellated } from './render/render-solids.ts';
import { memoAttributes } from './reuse/mesh-memo.ts';
import { nameAllDrawings, partitionRenderConfigs, type SolidConfig } from './shapes.ts';
import { exportStepModel } from './step/export-model.ts';

export { initialize } from './context.ts';
export { describe, evaluate } from './evaluate.ts';
export { deserializeHandle, serializeHandle } from './snapshot.ts';
/**
 * `export` is a reserved word and can't name a function, so the name the runtime sees is given
 * here.
 */
export { exportModel as export };

export function render(
  { handle, view, instance, options, content }: KernelRenderRequest<ReplicadHandle>,
  runtime: KernelRuntime,
  context: ReplicadContext,
): Promise<KernelRenderResult> {
  return withNativeIssues(context, async () => {
    const { svgConfigs, meshConfigs } = partitionRenderConfigs(handle.shapes);
    if (view === 'drawing') {
      return context.epochs.run(async () => {
        // Without an instance, or with the name for all drawings together, every drawing is shown.
        // Another name keeps just the drawings that bear it, so an unknown one leaves an empty
        // list.
        const isWhole = instance === undefined || instance === nameAllDrawings(svgConfigs);
        const shown = isWhole ? svgConfigs : svgConfigs.filter(({ name }) => name === instance);
        const drawing = renderSvgDocument(shown, context.replicadLibrary);
        // Reached only once the drawing is rendered, so a failure there leaves the handle
        // unadopted. `disposeHandle` releases it from the same epochs.
        context.epochs.adopt(handle);
        return { content: drawing };
      });
    }
    if (meshConfigs.length === 0) return { content: createEmptyGlb() };
    const span = runtime.tracer.startSpan('replicad.render', { shapeCount: meshConfigs.length });
    try {
      // The options are spread first, so the three keys after them win over options of the same
      // name. Here and in `exportModel`, the scene is split off because callers get bytes instead.
      const { scene, ...rendered } = createModelScene(meshConfigs, runtime, context, {
        ...(options as MeshViewOptions),
        explicitDefaults: occtExplicitTessellationDefaults.preview,
        content,
        mechanism: handle.mechanism,
      });
      return { content: writeGlb(scene), ...rendered };
    } finally {
      // The span ends on failure too, and the memo's attributes are read after the solids went
      // through it.
      span.end(memoAttributes(context.meshMemo));
    }
  });
}

function exportModel(
  request: KernelExportRequest<ReplicadHandle>,
  runtime: KernelRuntime,
  context: ReplicadContext,
): Promise<KernelExportResult> {
  const { exportId, handle, options, content } = request;
  return withNativeIssues(context, async () => {
    // STEP leaves before the tessellation below and takes the whole request along.
    if (exportId === 'step') return exportStepModel(request, runtime, context);
    const { meshConfigs } = partitionRenderConfigs(handle.shapes);
    // The result is taken apart at once, so the callback has to stay synchronous; a promise would
    // have neither `scene` nor `issues`.
    const { scene, issues } = context.meshMemo.duringExport(() =>
      createModelScene(meshConfigs, runtime, context, {
        ...(options as MeshExportOptions),
        explicitDefaults: occtExplicitTessellationDefaults.export,
        content,
        mechanism: handle.mechanism,
      }),
    );
    const bytes = exportId === 'gltf' ? writeGltfJson(scene) : writeGlb(scene);
    return { files: [createExportFile(exportId, `model.${exportId}`, bytes)], issues };
  });
}

interface ModelPresentation
  extends Omit<OcctTessellationRequest, 'measureDiagonal'>, VertexTransformOptions {
  readonly content: RuntimeContent | undefined;
  readonly mechanism: unknown;
}

function createModelScene(
  configs: readonly SolidConfig[],
  { tracer }: KernelRuntime,
  { openCascade, meshMemo }: ReplicadContext,
  { tessellation: requested, explicitDefaults, content, ...presentation }: ModelPresentation,
) {
  // The flag goes to both the tessellation and the scene, so edges are collected only if the scene
  // includes them. Absent content counts as off.
  const includeEdges = content?.includeEdges === true;
  const { geometries, tessellation } = renderTessellated(configs, {
    openCascade,
    meshMemo,
    tracer,
    request: { tessellation: requested, explicitDefaults },
    collectBrepEdges: includeEdges,
  });
  const includeTopology = content?.includeTopology === true;
  const mechanismIssues: KernelIssue[] = [];
  const scene = createShapeScene(geometries, {
    ...presentation,
    kernelId,
    includeEdges,
    includeTopology,
    onIssues: (found) => mechanismIssues.push(...found),
    checkpoint: checkAbort,
  });
  // Configs, geometries and scene nodes are matched by index. Dropping or reordering entries in
  // one of them would pin an issue on the wrong solid.
  const shapeIssues = configs.flatMap(({ name, shape: { wrapped: shape } }, index) => {
    const isEmpty = scene.nodes[index]!.primitives.length === 0;
    const { faces } = geometries[index]!;
    const { isClosed } = visibleTrianglesOf(faces);
    // Groups without triangles don't count as faces: counts of 12, 0 and 6 give 2.
    const faceCount = faces.faceGroups.filter(({ count }) => count > 0).length;
    const mesh = { isEmpty, isClosed, faceCount };
    return findShapeIssue(openCascade, { kernelId, name, shape }, mesh) ?? [];
  });
  return { scene, tessellation, issues: [...mechanismIssues, ...shapeIssues] };
}

/** Tells what went wrong in OpenCascade or while a picture was put together. */
async function withNativeIssues<Result>(
  { openCascade, librarySources }: ReplicadContext,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    // The `await` matters: if the promise were returned as it is, a rejection would pass by the
    // `catch` below.
    return await work();
  } catch (error) {
    throw new ReplicadBuildError([formatOcRuntimeError(error, openCascade, librarySources)], {
      cause: error,
    });
  }
}

export function disposeHandle(
  { handle }: { readonly handle: ReplicadHandle },
  _runtime: KernelRuntime,
  { epochs }: ReplicadContext,
): void {
  epochs.release(handle);
}

export function onDispose({ liveTier, meshMemo, releaseEngine }: ReplicadContext): void {
  // The engine goes last, so the tier and the memo are disposed while it is still held.
  liveTier.dispose();
  meshMemo.dispose();
  releaseEngine();
}
