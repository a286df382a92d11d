import { createKernelSuccess, type KernelResult } from '../contracts/results.ts';
import {
  supportedContent,
  validateRuntimeContent,
  viewTarget,
} from '../middleware/content-routing.ts';
import type { RuntimeArtifact } from '../plugins/content/artifacts.ts';
import { handleFor } from './build-handles.ts';
import { whileWanted, type Claim } from './currency.ts';
import type { DocumentWork } from './document-work.ts';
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
  const { services, registry, offers, aborts } = work;
  const { evaluation, view } = whileWanted(claim, claim).render;
  const { artifact, inputs, result } = evaluation;
  if (!artifact) return { success: false, issues: result.issues };

  const { owner } = artifact.slot;
  const selected = offers.selectDocumentView(owner, artifact.offers, view);
  if (!selected.success) return selected;
  const { mimeType, ...selection } = selected.selection;
  const admitted = validateRenderOptions(view.options, owner, selection.view);
  if (!admitted.success) return admitted;
  const supported = supportedContent(viewTarget(owner.binding!.kernel.entry, selection.view), []);
  const carried = validateRuntimeContent('render', supported, view.content);
  if (!carried.success) return carried;

  const runtime = services.createRuntime();
  const source = { inputs, artifact };
  const options = { renderOptions: view.options };
  const render = async (): Promise<KernelResult<Rendering>> => {
    const built = whileWanted(claim, await handleFor(work, source, options, runtime));
    if (!built.success) return built;
    const { operations, context } = await registry.startedKernel(owner, runtime);
    const { issues, ...rendered } = await operations.render(
      {
        ...selection,
        handle: built.handle,
        options: admitted.options,
        content: carried.content,
      },
      runtime,
      context,
    );
    const data = { view: selection.view, artifact: { mimeType, ...rendered } };
    return createKernelSuccess(data, issues);
  };
  const rendered = await aborts.run(
    {
      sequence: aborts.nextSequence(),
      controller: claim.controller,
      onBegin: onNativeWork,
    },
    () => withModelFaults(render),
  );
  return whileWanted(claim, rendered);
}
