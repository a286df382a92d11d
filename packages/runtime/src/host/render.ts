/*
 * Renders an evaluated artifact in the way that one view asks for. The view, its options and its
 * content are checked first, and each refusal is returned before a runtime is made. The kernel's
 * render then runs as the innermost step of the wrapRender middleware, inside an operation that
 * carries the claim's controller. Between the steps, results pass through whileWanted together
 * with the claim.
 */
import { createKernelSuccess, type KernelResult } from '../contracts/results.ts';
import type { KernelRenderRequest } from '../contracts/kernel.ts';
import { wrapWithMiddleware } from '../middleware/chain.ts';
import {
  middlewareFor,
  supportedContent,
  validateRuntimeContent,
  viewTarget,
} from '../middleware/content-routing.ts';
import type { RuntimeArtifact } from '../plugins/content/artifacts.ts';
import { handleFor } from './build-handles.ts';
import { whileWanted, type Claim } from './currency.ts';
import { createChain, type DocumentWork } from './document-work.ts';
import type { NativeOperation } from './native-aborts.ts';
import { validateRenderOptions } from './option-admission.ts';
import { withModelFaults } from './runtime-issues.ts';

export type RenderClaim = Claim & Required<Pick<Claim, 'render'>>;

export interface Rendering {
  readonly view: string;
  readonly artifact: RuntimeArtifact;
}

/** Shows an evaluation as the view asks for it. */
export async function renderView(
  work: DocumentWork,
  claim: RenderClaim,
  onNativeWork: NativeOperation['onBegin'],
): Promise<KernelResult<Rendering>> {
  const { services, registry, plugins, offers, aborts } = work;
  const { evaluation, view } = whileWanted(claim, claim).render;
  const { artifact, inputs, result } = evaluation;
  // An evaluation without an artifact has nothing to show, so its own issues are the answer.
  if (!artifact) return { success: false, issues: result.issues };

  const { owner } = artifact.slot;
  const selected = offers.selectDocumentView(owner, artifact.offers, view);
  if (!selected.success) return selected;
  // The MIME type is held back from the kernel's request and joined to the result at the end.
  const { mimeType, ...selection } = selected.selection;
  const admitted = validateRenderOptions(view.options, owner, selection.view);
  if (!admitted.success) return admitted;
  const target = viewTarget(owner.binding!.kernel.entry, selection.view);
  const supported = supportedContent(target, plugins.middleware);
  const carried = validateRuntimeContent('render', supported, view.content);
  if (!carried.success) return carried;

  const runtime = services.createRuntime();
  // The view's options and content follow the artifact's sources, so the list differs between two
  // renderings that differ in either.
  const chain = createChain(
    work,
    middlewareFor(target, carried.content, plugins.middleware),
    runtime,
    [
      ...artifact.sources,
      { type: 'render-options', value: view.options },
      { type: 'content', value: carried.content },
    ],
  );
  // Faults that carry issues become failed results here, inside the chain, so that middleware
  // around it receives a result; other errors pass through it as thrown.
  const renderByKernel = (input: KernelRenderRequest) =>
    withModelFaults(async () => {
      const { operations, context } = await registry.startedKernel(owner, runtime);
      const { issues, ...rendered } = await operations.render(input, runtime, context);
      return createKernelSuccess(rendered, issues);
    });
  const render = wrapWithMiddleware('wrapRender', renderByKernel, chain);
  const operation = {
    sequence: aborts.nextSequence(),
    controller: claim.controller,
    onBegin: onNativeWork,
  };
  const rendered = await aborts.run(operation, async () => {
    const options = { renderOptions: view.options };
    // The handle is fetched inside the operation, so that this work falls under the same
    // controller as the render itself, and with the same runtime.
    const built = whileWanted(claim, await handleFor(work, { inputs, artifact }, options, runtime));
    if (!built.success) return built;
    const { handle } = built;
    return render({ ...selection, handle, options: admitted.options, content: carried.content });
  });
  // Asked again once the native work is over, and before failures are told apart from successes,
  // so both are subject to the claim.
  whileWanted(claim, rendered);
  if (!rendered.success) return rendered;
  const { data, issues } = rendered;
  // The kernel's data is spread last, so a mimeType of its own would replace the selected one.
  return createKernelSuccess({ view: selection.view, artifact: { mimeType, ...data } }, issues);
}
