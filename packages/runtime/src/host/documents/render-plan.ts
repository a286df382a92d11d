import type { KernelRenderRequest } from '../../contracts/kernel.ts';
import type { KernelFailure } from '../../contracts/results.ts';
import {
  middlewareFor,
  supportedContent,
  validateRuntimeContent,
  viewTarget,
} from '../../middleware/content-routing.ts';
import type { RuntimeContent } from '../../plugins/content/content-request.ts';
import { selectBuild } from '../builds/build-selection.ts';
import { validateRenderOptions } from '../options/option-admission.ts';
import type { DocumentOffers, PluginLoading, ResolvedMiddleware } from '../parts.ts';
import type { EvaluationArtifact, EvaluationSlot, ViewRecord } from '../state.ts';

/** How an evaluation is shown in a view. */
export interface RenderPlan {
  readonly success: true;
  readonly build: EvaluationSlot;
  readonly input: Omit<KernelRenderRequest, 'handle'> & { readonly content: RuntimeContent };
  readonly mimeType: string;
  readonly middleware: readonly ResolvedMiddleware[];
}

export function planRender(
  { offers, plugins }: { readonly offers: DocumentOffers; readonly plugins: PluginLoading },
  artifact: EvaluationArtifact,
  view: ViewRecord,
): RenderPlan | KernelFailure {
  const { owner } = artifact.slot;
  const selected = offers.selectDocumentView(owner, artifact.offers, view);
  if (!selected.success) return selected;
  const { mimeType, ...selection } = selected.selection;
  const admitted = validateRenderOptions(view.options, owner, selection.view);
  if (!admitted.success) return admitted;
  const target = viewTarget(owner.binding!.kernel.entry, selection.view);
  const supported = supportedContent(target, plugins.middleware);
  const carried = validateRuntimeContent('render', supported, view.content);
  if (!carried.success) return carried;
  const selectedBuild = selectBuild(artifact, { renderOptions: view.options });
  if (!selectedBuild.success) return selectedBuild;

  const { content } = carried;
  return {
    success: true,
    build: selectedBuild.build,
    input: { ...selection, options: admitted.options, content },
    mimeType,
    middleware: middlewareFor(target, content, plugins.middleware),
  };
}
