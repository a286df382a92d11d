/*
 * Gets a view its picture from the nearest place that has it: the projection kept with the
 * artifact, then the compute store, then the kernel. `renderView` plans the render, names it as an
 * action and compares that name with what was last shown. The claim is checked at the start, once
 * the build is ready and after the render, since it may lapse during each wait. A model's faults
 * travel through the store as exceptions and are results again when they reach the caller.
 */
import { canonicalJson, type JsonObject } from '@zorlen/core';
import type { CanonicalAction, ComputeEvaluationResult } from '../../contracts/compute.ts';
import type { RuntimeArtifact } from '../../contracts/content/artifacts.ts';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { KernelRenderRequest, KernelRenderResult } from '../../contracts/kernel.ts';
import {
  createKernelSuccess,
  type KernelResult,
  type KernelSuccess,
} from '../../contracts/results.ts';
import type { TessellationReport } from '../../contracts/tessellation.ts';
import { KernelBuildError } from '../../kernel-services/kernel-issues.ts';
import { wrapWithMiddleware } from '../../middleware/chain.ts';
import { tessellationSpanAttributes } from '../../observation/tessellation-attributes.ts';
import type { NativeOperation } from '../builds/native-aborts.ts';
import type { ActiveRoot } from '../lane/operations.ts';
import { createChain } from '../middleware-chain.ts';
import { withModelFaults } from '../runtime-issues.ts';
import { assertWanted, type Claim } from './currency.ts';
import type { DocumentWork } from './document-work.ts';
import { planRender, type RenderPlan } from './render-plan.ts';
import { renderingCodec } from './rendering-codec.ts';

export type RenderClaim = Claim & Required<Pick<Claim, 'render'>>;

export interface Rendering {
  readonly view: string;
  readonly artifact: RuntimeArtifact;
}

/** Shows an evaluation as the view asks for it. What it showed last is there already. */
export async function renderView(
  work: DocumentWork,
  claim: RenderClaim,
  onNativeWork: NativeOperation['onBegin'],
): Promise<KernelResult<Rendering>> {
  assertWanted(claim);
  const { evaluation, view } = claim.render;
  const { artifact, result } = evaluation;
  // A failed evaluation left nothing to render, so its view gets the same issues.
  if (!artifact) return { success: false, issues: result.issues };
  const plan = planRender(work, artifact, view);
  if (!plan.success) return plan;

  const { projections } = artifact;
  const action = renderActionOf(plan);
  const key = canonicalJson(action);
  // The slot says where something is shown, the key says what. Other options for the same view and
  // instance give another key in the same slot, so the new picture takes the place of the old one.
  const slot = canonicalJson([plan.input.view, plan.input.instance]);
  const shown = projections.get(slot);
  if (shown?.key === key) {
    // Only fills a gap: a reuse that was noted earlier in this operation stands.
    work.lane.running!.root!.reuse ??= 'cache';
    return renderingOf(work, plan, shown.rendered);
  }

  const runtime = work.services.createRuntime();
  const render = () => renderPlan(work, claim, plan, runtime, onNativeWork);
  const rendered = await withModelFaults(() => reuseOrRender(runtime, action, render));
  // Must come before the projection is kept, or a render that nobody wants any more could replace
  // a newer one in its slot.
  assertWanted(claim);
  if (!rendered.success) return rendered;
  const { value, computed } = rendered;
  work.projections.keep(projections, slot, { key, rendered: value }, computed);
  return renderingOf(work, plan, value);
}

/** Names all that decides what a view shows. */
function renderActionOf({ build, input, middleware }: RenderPlan): CanonicalAction {
  // The input has no handle and so doesn't say which model is shown; the key of the build does
  // that in `environment`. Whatever else can change the picture has to be named here too, or an
  // old one would be taken for the new.
  const { id, version } = build.owner.binding!.kernel.entry;
  // The list keeps the order of the layers, so the same middleware in another order is another
  // action.
  const layers = middleware.map((layer) => [layer.id, layer.middleware.version, layer.options]);
  return {
    schemaVersion: 1,
    namespace: 'zorlen.runtime',
    producer: { id, version, implementationAssets: [] },
    operation: 'render',
    inputs: [],
    arguments: input as unknown as JsonObject,
    environment: { build: build.nativeHandleKey, middleware: layers as JsonObject[][] },
    codec: { id: renderingCodec.id, version: renderingCodec.version },
  };
}

interface ReusedRendering {
  readonly success: true;
  readonly value: KernelSuccess<KernelRenderResult>;
  /** Where the value is from, when results are stored. */
  readonly computed: ComputeEvaluationResult<unknown> | undefined;
}

async function reuseOrRender(
  { compute, signal }: KernelRuntime,
  action: CanonicalAction,
  render: () => Promise<KernelSuccess<KernelRenderResult>>,
): Promise<ReusedRendering> {
  // Without a store there is no `computed`, and the projection keeper then holds on to the
  // rendering itself.
  if (compute.status === 'off') {
    return { success: true, value: await render(), computed: undefined };
  }
  const codec = renderingCodec;
  const policy = 'best-effort';
  const computed = await compute.evaluate({ action, codec, policy, signal, compute: render });
  return { success: true, value: computed.value, computed };
}

/** Throws for a model's faults, which are never kept. */
async function renderPlan(
  work: DocumentWork,
  claim: RenderClaim,
  { build, input, middleware }: RenderPlan,
  runtime: KernelRuntime,
  onBegin: NativeOperation['onBegin'],
): Promise<KernelSuccess<KernelRenderResult>> {
  const { registry, handles, aborts } = work;
  // Faults become a failed result already here, so the middleware around the kernel gets a result
  // to work with and no exception.
  const renderByKernel = (request: KernelRenderRequest) =>
    withModelFaults(async () => {
      const { operations, context } = await registry.startedKernel(build.owner, runtime);
      // Issues stand beside the data in a kernel success, not in it.
      const { issues, ...rendered } = await operations.render(request, runtime, context);
      return createKernelSuccess<KernelRenderResult>(rendered, issues);
    });
  const chain = createChain(work, middleware, runtime, [
    ...build.sources,
    { type: 'render-options', value: input.options as JsonObject },
    { type: 'content', value: input.content },
  ]);
  const render = wrapWithMiddleware('wrapRender', renderByKernel, chain);
  const sequence = aborts.nextSequence();
  const { controller } = claim;
  const rendered = await aborts.run({ sequence, controller, onBegin }, async () => {
    // Building may take long, so the claim is checked again before the kernel renders. A failed
    // build is returned as it is, without passing through the middleware.
    const built = await handles.materialize(build, runtime);
    assertWanted(claim);
    return built.success ? render({ ...input, handle: built.handle }) : built;
  });
  // A returned failure would count as a value to be stored. `renderView` catches this one and
  // makes it a result again.
  if (!rendered.success) throw new KernelBuildError(rendered.issues);
  return rendered;
}

/**
 * Reused and fresh renderings both pass through here, so the mesh is noted for either, and each
 * gets the MIME type of the present plan.
 */
function renderingOf(
  { lane }: Pick<DocumentWork, 'lane'>,
  { input: { view }, mimeType }: RenderPlan,
  { data, issues }: KernelSuccess<KernelRenderResult>,
): KernelSuccess<Rendering> {
  noteMesh(lane.running!.root!, data.tessellation);
  return createKernelSuccess({ view, artifact: { ...data, mimeType } }, issues);
}

function noteMesh(root: ActiveRoot, report: TessellationReport | undefined): void {
  // Attributes set earlier are kept, unless the report has one of the same name.
  root.endAttributes = { ...root.endAttributes, ...tessellationSpanAttributes(report) };
  if (root.notes && report) root.notes.triangles = report.triangles;
}
