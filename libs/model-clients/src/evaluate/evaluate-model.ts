/*
 * Builds a model, reads its view and condenses both into one report for an agent: status, issues,
 * offers, size, mechanism and whether tests could load it. The document is evaluated first, and
 * its view is read only after that succeeds, so later steps treat the rendering as optional.
 * Issues of both stages are merged before the status is decided, since an empty picture counts as
 * an error only when something was reported. Failures thrown inside the document's use go to the
 * caller's error mapping.
 */
import type { KernelClient, RpcSuccess } from '@zorlen/chat';
import { assertRootedPath } from '@zorlen/core';
import { readGlbChunks, type GlbChunks } from '@zorlen/gltf';
import type { Vector } from '@zorlen/kinematics/vectors';
import type { RuntimeArtifact, TessellationReport } from '@zorlen/runtime';
import type { RenderingOutcome, RuntimeClient, RuntimeDocument } from '@zorlen/runtime/client';
import type { KernelIssue } from '@zorlen/types';
import { isEmpty, millimeterBoundsOf } from '../container/model-bounds.ts';
import { reportModelMechanism } from '../mechanism/report-model-mechanism.ts';
import type { RuntimeOptions } from '../runtime-options.ts';
import { useDocument } from '../use-document.ts';
import { admissionOf, type AdmissionLimits } from './admission.ts';
import { estimateMesh, type MeshTolerances } from './estimate-mesh.ts';

export interface EvaluateOptions extends RuntimeOptions {
  /** What the engine of geometric tests takes, if there is one. */
  readonly admissionLimits?: () => Promise<AdmissionLimits | undefined>;
  /** How finely that engine has exact solids meshed, by their longest side in millimetres. Views are mostly coarser. */
  readonly testTolerances?: (size: number) => MeshTolerances;
}

type Rendering = Extract<RenderingOutcome, { readonly superseded: false }>['rendering'];

export function createEvaluateModel(options: EvaluateOptions): KernelClient['evaluateModel'] {
  return async ({ targetFile, parameters, includeCapabilities = false }, { signal }) => {
    // Stands before the try, so a path that is refused here rejects the call itself and doesn't
    // pass through mapRuntimeError.
    const path = assertRootedPath(targetFile);
    try {
      const use = { path, parameters, signal };
      const report = await useDocument(options, use, async (document, client) => {
        const { evaluation, rendering } = await buildAndRender(document, signal);
        const found = withoutRepeats([...evaluation.issues, ...(rendering?.issues ?? [])]);
        // A file that only holds modules has no shapes either, but then nothing is wrong with it.
        const isMissing = found.length > 0 && rendering?.success && isEmpty(rendering.artifact);
        // The added issue comes first, so that the ones after it read as its possible causes. With
        // no issues found, an empty model stays ready.
        const issues = isMissing ? [noShapes(evaluation.kernelId), ...found] : found;
        const isReady = evaluation.success && rendering?.success && !isMissing;
        // Spreading undefined or false adds nothing, so a part whose condition fails is left out
        // of the report altogether. After a failed build there are no offers, no default view and
        // no geometry, but the issues and printed output remain.
        return {
          status: isReady ? 'ready' : 'error',
          targetFile: path,
          ...(evaluation.kernelId && { kernel: evaluation.kernelId }),
          kernelIssues: issues.map(forAgent),
          ...(evaluation.printed !== undefined && { printed: evaluation.printed }),
          ...(evaluation.success && offersOf(client, evaluation, includeCapabilities)),
          ...(rendering?.success && { defaultView: rendering.view }),
          ...(rendering?.success &&
            (await geometryOf(rendering.artifact, issues, {
              ...options,
              isExact: evaluation.success && hasExactSolids(client, evaluation.kernelId),
            }))),
          ...(evaluation.sourceRevision && { sourceRevision: evaluation.sourceRevision }),
        };
      });
      return { success: true, ...report } as unknown as RpcSuccess;
    } catch (error) {
      return options.mapRuntimeError(error, path);
    }
  };
}

function noShapes(kernelId = 'unknown'): KernelIssue {
  return {
    message: 'The model has no shapes. What follows may be why.',
    code: 'GEOMETRY_INVALID',
    type: 'kernel',
    severity: 'error',
    details: { producer: { kernelId } },
  };
}

/** A model's issues mostly come again with its view. */
function withoutRepeats(issues: readonly KernelIssue[]): KernelIssue[] {
  // Issues count as equal when they look the same to the agent, so two that differ only in their
  // stack or in frames outside the user's code become one. The Map keeps the place of the first
  // and the value of the last.
  return [...new Map(issues.map((issue) => [JSON.stringify(forAgent(issue)), issue])).values()];
}

/** Where the fault went through the application itself is of no help. */
function forAgent({ stack: _stack, stackFrames, ...issue }: KernelIssue): KernelIssue {
  // Without frames of the user's own code the field is dropped, not sent as an empty list.
  const own = stackFrames?.filter(({ context }) => context === 'user') ?? [];
  return { ...issue, ...(own.length > 0 && { stackFrames: own }) };
}

type Evaluation = Awaited<ReturnType<typeof buildAndRender>>['evaluation'];

async function buildAndRender(document: RuntimeDocument, signal: AbortSignal) {
  const evaluated = await document.evaluation({ signal });
  // A superseded result belongs to an older state of the document. Throwing ends the call through
  // mapRuntimeError, so that no report mixes two states.
  if (evaluated.superseded) throw new Error('The model was built again meanwhile.');
  const { evaluation } = evaluated;
  // A failed build is returned without a rendering, and its issues still reach the report.
  if (!evaluation.success) return { evaluation };
  const rendered = await document.view().read({ signal });
  if (rendered.superseded) throw new Error('The model was shown again meanwhile.');
  return { evaluation, rendering: rendered.rendering };
}

/** The views and exports that the model has, and all formats that its exports can be converted into. */
function offersOf(
  { capabilities }: RuntimeClient,
  evaluation: Extract<Evaluation, { readonly success: true }>,
  isComplete: boolean,
) {
  const { views, exports, kernelId } = evaluation;
  const withoutOptions = <Offer extends { readonly options?: unknown }>({
    options,
    ...offer
  }: Offer) => ({ ...offer, ...(isComplete && options !== undefined && { options }) });
  const written = exports.map(({ extension }) => extension);
  // A route counts if it belongs to this kernel and starts from a format that the model can
  // export. With exports step and glb and a route from step to stl, the reachable formats are glb,
  // step and stl.
  const converted = (capabilities?.routes ?? []).flatMap((route) =>
    route.kernelId === kernelId && written.includes(route.sourceFormat ?? '')
      ? route.targetFormat
      : [],
  );
  return {
    views: views.map(withoutOptions),
    exports: exports.map(withoutOptions),
    reachableFormats: Array.from(new Set([...written, ...converted])).toSorted(),
  };
}

/** Other kernels mesh while they build, and tests get hardly more triangles of large models than are shown. */
function hasExactSolids({ capabilities }: RuntimeClient, kernelId: string | undefined): boolean {
  return (capabilities?.routes ?? []).some(
    (route) =>
      route.kernelId === kernelId && route.transcoderId === undefined && route.fidelity === 'brep',
  );
}

async function geometryOf(
  artifact: RuntimeArtifact,
  issues: Rendering['issues'],
  { admissionLimits, testTolerances, isExact }: EvaluateOptions & { readonly isExact: boolean },
) {
  // Content that isn't bytes leaves no chunks, and then the size is left out, while the mechanism
  // is still reported from the issues.
  const chunks =
    artifact.content instanceof Uint8Array ? readGlbChunks(artifact.content) : undefined;
  const mechanism = reportModelMechanism(chunks, issues);
  const mesh = artifact['tessellation'] as TessellationReport | undefined;
  // Limits are asked for only when the artifact has mesh figures. The function below runs only
  // when there are limits, which is why it may take the mesh as given.
  const limits = mesh && (await admissionLimits?.());
  const size = chunks && sizeOf(chunks, isExact);
  // Exact solids are meshed again for tests, so their figures are estimated at the tolerances for
  // the longest side. Without bounds that side counts as 0. Other models are judged by the mesh
  // that is shown.
  const tested = () =>
    isExact && chunks && testTolerances
      ? estimateMesh(chunks, mesh!, testTolerances(Math.max(0, ...(size?.bounds?.size ?? []))))
      : mesh!;
  return {
    ...size,
    ...(mesh && { mesh: { triangles: mesh.triangles, vertices: mesh.vertices } }),
    ...(mechanism && { mechanism }),
    ...(limits && { admission: admissionOf(tested(), limits) }),
  };
}

/** The model's size in millimetres with Z up, as models are written. */
function sizeOf(chunks: GlbChunks, isExact: boolean) {
  const bounds = millimeterBoundsOf(chunks);
  if (!bounds) return {};
  const { min, max, uncertainty } = bounds;
  // Doubles the uncertainty and rounds it up to hundredths, so the note doesn't understate it:
  // 0.013 mm at each end gives 0.026, told as 0.03.
  const missing = isExact ? Math.ceil(200 * uncertainty) / 100 : 0; // at both ends together
  // Meshes are some hundred-thousandths off.
  const rounded = (vector: Vector) => vector.map((length) => Math.round(length * 1000) / 1000 + 0);
  // The size comes from the unrounded ends and may differ from the rounded ones by a thousandth:
  // 0.0004 to 1.0006 is shown as 0 to 1.001 with size 1. Adding 0 while rounding turns -0 into 0.
  return {
    bounds: {
      unit: 'mm',
      min: rounded(min),
      max: rounded(max),
      size: rounded([max[0] - min[0], max[1] - min[1], max[2] - min[2]]),
      ...(missing > 0 && {
        note: `Round parts are turned here, so the true size may be up to ${missing} mm larger.`,
      }),
    },
  };
}
