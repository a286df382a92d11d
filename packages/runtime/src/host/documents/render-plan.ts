/*
 * Turns an evaluation and the wishes of a view into all that a render needs, or into the first
 * failure met on the way. The view is selected first, because the options, the content and the
 * middleware are judged by what that view declares. The options then also decide which build is
 * shown, which need not be the one the evaluation made. Nothing is built or rendered here: the
 * plan is data, from which the request can be named before any work is done.
 */
import type { JsonObject } from '@zorlen/core';
import type { RuntimeContent } from '../../contracts/content/content-request.ts';
import type { KernelRenderRequest, KernelViewDeclaration } from '../../contracts/kernel.ts';
import type { ResolvedMiddleware } from '../../contracts/middleware.ts';
import type { KernelRegistration } from '../../contracts/registrations.ts';
import type { KernelFailure } from '../../contracts/results.ts';
import {
  middlewareFor,
  supportedContent,
  validateRuntimeContent,
  viewTarget,
} from '../../middleware/content-routing.ts';
import { inputOptionKeys } from '../../plugins/kernel-declarations.ts';
import { selectBuild } from '../builds/build-selection.ts';
import type { EvaluationSlot } from '../builds/evaluation-slot.ts';
import { validateRenderOptions } from '../options/option-admission.ts';
import type { DocumentOffers, PluginLoading } from '../parts.ts';
import type { EvaluationArtifact, ViewRecord } from './records.ts';

/** How an evaluation is shown in a view. */
export interface RenderPlan {
  readonly success: true;
  readonly build: EvaluationSlot;
  /**
   * The handle is left out because it is known only once the build has been materialized.
   */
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
  // The MIME type stays out of the render input, and so out of the name that is made from it. It
  // is put on the artifact after the render.
  const { mimeType, ...selection } = selected.selection;
  const kernel = owner.binding!.kernel.entry;
  const options = optionsFor(selection.view, view, kernel);
  const admitted = validateRenderOptions(options, owner, selection.view);
  if (!admitted.success) return admitted;
  const target = viewTarget(kernel, selection.view);
  const supported = supportedContent(target, plugins.middleware);
  const carried = validateRuntimeContent('render', supported, view.content);
  if (!carried.success) return carried;
  const selectedBuild = selectBuild(artifact, { renderOptions: options });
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

/** Who leaves the choice of the view to the evaluation may give options for several: others' are left out. */
function optionsFor(
  selected: string,
  { view, options }: ViewRecord,
  { views }: KernelRegistration,
): JsonObject {
  // Whoever names a view has its options passed on whole, so one that belongs to another view
  // still gets to the validation.
  if (view !== undefined) return options;
  const own = keysOf(views[selected]!);
  const all = new Set(Object.values(views).flatMap((declared) => keysOf(declared) ?? []));
  // If the selected view declares `colour` and another one `lid`, `lid` is dropped. An option that
  // no view declares stays, so that the validation sees it. When the keys of the selected view are
  // unknown, nothing is dropped.
  const isForeign = (key: string) => all.has(key) && own?.includes(key) === false;
  return Object.fromEntries(Object.entries(options).filter(([key]) => !isForeign(key)));
}

/**
 * A view without a schema has no options, which is an empty list; undefined means that the keys
 * can't be told.
 */
function keysOf({ optionsSchema }: KernelViewDeclaration): readonly string[] | undefined {
  return optionsSchema ? inputOptionKeys(optionsSchema) : [];
}
