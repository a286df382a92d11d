/*
 * Turns a finished handle into the bytes that the runtime shows or saves, and frees the handle's
 * bodies at the end. Views and mesh exports share one path: createModelScene tessellates the
 * shapes, builds a scene from the geometries and gathers the issues, and the caller then picks a
 * writer. Drawings, exact formats and the view of a model with no shapes branch off before that.
 * The scene is built in a turn of runAlone, because tessellating uses the library's shared state.
 */
import { createEmptyGlb, writeGlb, writeGltfJson, type VertexTransformOptions } from '@zorlen/gltf';
import { createShapeScene } from '@zorlen/gltf/shape-scene';
import {
  createEmptyShapeIssue,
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
import { findBrokenParts } from './broken-parts.ts';
import { SmlibBuildError } from './build-error.ts';
import type { SmlibKernelContext } from './context.ts';
import { renderDrawing } from './drawings.ts';
import { exportExactModel, isExactFormat } from './exact-files.ts';
import type { SmlibHandle } from './handle.ts';
import { kernelId } from './identity.ts';
import { formatSmlibError } from './issues.ts';
import { runAlone } from './run-alone.ts';
import { renderTessellated } from './tessellation.ts';

export { initialize } from './context.ts';
export { describe, evaluate } from './evaluate.ts';
export { deserializeHandle, serializeHandle } from './snapshot.ts';
export { exportModel as export };

export async function render(
  { handle, view, instance, options, content }: KernelRenderRequest<SmlibHandle>,
  _runtime: KernelRuntime,
  context: SmlibKernelContext,
): Promise<KernelRenderResult> {
  if (view === 'drawing') {
    // With no instance, each name is compared with itself, so all drawings stay. Drawings that
    // share the requested name are shown together.
    const shown = handle.drawings.filter(({ name }) => name === (instance ?? name));
    return { content: renderDrawing(shown).content };
  }
  if (handle.shapes.length === 0) return { content: createEmptyGlb() };
  // The defaults and the content stand after the spread, so options with the same keys can't
  // replace them.
  const { scene, ...rendered } = await createModelScene(handle, context, {
    ...(options as MeshViewOptions),
    explicitDefaults: occtExplicitTessellationDefaults.preview,
    content,
  });
  return { content: writeGlb(scene), ...rendered };
}

async function exportModel(
  { exportId, handle, options, content }: KernelExportRequest<SmlibHandle>,
  _runtime: KernelRuntime,
  context: SmlibKernelContext,
): Promise<KernelExportResult> {
  if (isExactFormat(exportId)) return exportExactModel(exportId, handle, context);
  const { scene, issues } = await createModelScene(handle, context, {
    ...(options as MeshExportOptions),
    explicitDefaults: occtExplicitTessellationDefaults.export,
    content,
  });
  // Any id other than 'gltf' that gets this far is written as binary GLB.
  const bytes = exportId === 'gltf' ? writeGltfJson(scene) : writeGlb(scene);
  return { files: [createExportFile(exportId, `model.${exportId}`, bytes)], issues };
}

interface ModelPresentation
  extends Omit<OcctTessellationRequest, 'measureDiagonal'>, VertexTransformOptions {
  readonly content: RuntimeContent | undefined;
}

function createModelScene(
  { shapes, mechanism, images, textures, samplers }: SmlibHandle,
  context: SmlibKernelContext,
  { tessellation: requested, explicitDefaults, content, ...axes }: ModelPresentation,
) {
  // No `keep` is given, so the kernel objects made in this turn are freed when it ends. The scene
  // that is returned must not depend on them.
  return runAlone(context, async (warnings) => {
    try {
      const includeEdges = content?.includeEdges === true;
      const { geometries, tessellation } = renderTessellated(shapes, {
        context,
        request: { tessellation: requested, explicitDefaults },
        includeEdges,
      });
      const mechanismIssues: KernelIssue[] = [];
      const scene = createShapeScene(geometries, {
        ...axes,
        kernelId,
        includeEdges,
        includeTopology: content?.includeTopology === true,
        mechanism,
        onIssues: (found) => mechanismIssues.push(...found),
        checkpoint: checkAbort,
      });
      // Nodes and shapes are paired by index, so the scene needs one node for each shape, in the
      // same order. Leaving a shape out earlier would put the blame on the wrong name.
      const emptyShapes = shapes.filter((_, index) => scene.nodes[index]!.primitives.length === 0);
      // The warnings are read last, so that those raised while tessellating or while looking for
      // broken parts are among them.
      const issues = [
        ...mechanismIssues,
        ...emptyShapes.map(({ name }) =>
          createEmptyShapeIssue({ kernelId, name, reason: 'it has no faces' }),
        ),
        ...findBrokenParts(context.library, shapes, geometries),
        ...warnings.toIssues(),
      ];
      const resources = { images, textures, samplers };
      // A list that the handle lacks adds no key, so the spread below can't put undefined over a
      // field of the scene.
      const present = Object.entries(resources).filter(([, list]) => list !== undefined);
      return { scene: { ...scene, ...Object.fromEntries(present) }, tessellation, issues };
    } catch (error) {
      throw new SmlibBuildError([formatSmlibError(error)], { cause: error });
    }
  });
}

/** Frees the handle's bodies. The model's run left nothing else behind. */
export function disposeHandle(
  { handle }: { readonly handle: SmlibHandle },
  _runtime: KernelRuntime,
  { host }: SmlibKernelContext,
): void {
  host.disposeAll(handle.shapes);
}
