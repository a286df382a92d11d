/*
 * Works out how an evaluated model becomes the files that a request wants, before anything is
 * built or exported. The target is resolved to an export of the kernel and a format, then the
 * options and the content are admitted, and a build is selected last. The first step that fails
 * ends the planning, and its failure is returned as it stands. Where the format differs from what
 * the kernel writes, a transcoder edge joins in, and it shapes how options, content and middleware
 * are divided.
 */
import type { JsonObject } from '@zorlen/core';
import type { DocumentExportRequest } from '../../contracts/document-protocol/calls.ts';
import type { KernelExportDeclaration, KernelExportRequest } from '../../contracts/kernel.ts';
import type { ResolvedMiddleware } from '../../contracts/middleware.ts';
import type { KernelFailure } from '../../contracts/results.ts';
import type { TranscoderEdge, TranscodeRequest } from '../../contracts/transcoder.ts';
import {
  exportTarget,
  middlewareFor,
  middlewareForTranscoding,
  supportedContent,
  validateRuntimeContent,
} from '../../middleware/content-routing.ts';
import { inputOptionKeys } from '../../plugins/kernel-declarations.ts';
import { selectBuild } from '../builds/build-selection.ts';
import type { EvaluationSlot } from '../builds/evaluation-slot.ts';
import { validateExportOptions } from '../options/option-admission.ts';
import type { DocumentOffers, PluginLoading } from '../parts.ts';
import { admitTranscoderOptions, findTranscoderEdge } from '../transcode.ts';
import type { EvaluationArtifact } from './records.ts';

/** How an evaluation becomes the files that somebody asked for. */
export interface ExportPlan {
  readonly success: true;
  readonly build: EvaluationSlot;
  /**
   * The handle is left out because the build isn't materialized yet while the plan is made;
   * whoever carries out the plan adds it.
   */
  readonly input: Omit<KernelExportRequest, 'handle'>;
  /** Present when a transcoder makes the wanted files from those of the kernel. */
  readonly conversion: Omit<TranscodeRequest, 'files'> | undefined;
  readonly middleware: {
    /** The middleware around the kernel's export alone. */
    readonly source: readonly ResolvedMiddleware[];
    /** The middleware around the export and its conversion. */
    readonly outer: readonly ResolvedMiddleware[];
  };
}

export function planExport(
  { offers, plugins }: { readonly offers: DocumentOffers; readonly plugins: PluginLoading },
  artifact: EvaluationArtifact,
  request: Pick<DocumentExportRequest, 'target' | 'options' | 'content'>,
): ExportPlan | KernelFailure {
  const { owner } = artifact.slot;
  const resolved = offers.resolveDocumentExportTarget(owner, artifact.offers, request.target);
  if (!resolved.success) return resolved;
  const { exportId, format } = resolved;
  // Both assertions lean on the target having been resolved for this same owner, so they must stay
  // behind the check of `resolved`.
  const kernel = owner.binding!.kernel.entry;
  const declaration = kernel.exports[exportId]!;
  const from = declaration.extension;
  // A format equal to the extension that the kernel writes needs no conversion, so no edge is
  // looked up for it.
  const edge = format === from ? undefined : findTranscoderEdge(plugins, from, format)?.edge;

  const { exportOptions, edgeOptions } = splitOptions(request.options, declaration, edge);
  const admitted = validateExportOptions(exportOptions, owner, exportId);
  if (!admitted.success) return admitted;
  // Without an edge this is undefined, which is why the next line compares with false and doesn't
  // test for a falsy value.
  const convertible = edge && admitTranscoderOptions(edge, edgeOptions);
  if (convertible?.success === false) return convertible; // before the kernel works for nothing

  const source = exportTarget(kernel, exportId);
  // A kind of content has to survive the conversion too: an edge that lists no content leaves
  // nothing supported, whatever the kernel and the middleware can carry.
  const supported = supportedContent(source, plugins.middleware).filter(
    (key) => !edge || edge.content?.includes(key),
  );
  const carried = validateRuntimeContent('export', supported, request.content);
  if (!carried.success) return carried;
  const { content } = carried;
  const selected = selectBuild(artifact, { exportOptions });
  if (!selected.success) return selected;
  return {
    success: true,
    build: selected.build,
    input: { exportId, options: admitted.options, content },
    conversion: edge && { from, to: format, options: edgeOptions },
    middleware: edge
      ? middlewareForTranscoding(source, content, plugins.middleware)
      : { source: [], outer: middlewareFor(source, content, plugins.middleware) },
  };
}

/** Callers give the options of an export and of its conversion as one record. */
function splitOptions(
  options: JsonObject = {},
  { optionsSchema }: KernelExportDeclaration,
  edge: TranscoderEdge | undefined,
): { readonly exportOptions: JsonObject; readonly edgeOptions: JsonObject } {
  // Without a conversion the options stay together, so that a key unknown to the export still
  // reaches its validation and isn't dropped here.
  if (!edge) return { exportOptions: options, edgeOptions: {} };
  const { pinnedSourceOptions: pinned = {} } = edge;
  // No schema means that no key is known, but an undefined list of keys means that every key
  // counts as known.
  const exportKeys = optionsSchema ? inputOptionKeys(optionsSchema) : [];
  const isKnown = (key: string) => exportKeys?.includes(key) ?? true;
  // Pinned keys belong to the edge even if the export knows them. With known keys a and b, b
  // pinned to 1, and options a: 2, b: 3, c: 4, the export gets a: 2, b: 1 and the edge gets b: 3,
  // c: 4.
  const ofExport = (key: string) => !Object.hasOwn(pinned, key) && isKnown(key);
  const entries = Object.entries(options);
  return {
    exportOptions: Object.fromEntries([
      ...entries.filter(([key]) => ofExport(key)),
      ...Object.entries(pinned).filter(([key]) => isKnown(key)), // not every kernel has all of them
    ]),
    edgeOptions: Object.fromEntries(entries.filter(([key]) => !ofExport(key))),
  };
}
