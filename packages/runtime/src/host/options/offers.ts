/*
 * Answers what one evaluation can be viewed and exported as, starting from what its kernel
 * declares and narrowing that by what the evaluation offers. Listing and resolving exports share
 * one way of picking declarations, so both see the same set. Requests of a client that can't be
 * met come back as failures, while a kernel that offers an undeclared export, or an undeclared
 * view when views are listed, causes a throw. Names are looked up as own keys, since they come
 * from outside and could match something inherited.
 */
import { getOwn } from '@zorlen/core';
import type { KernelIssueCode } from '@zorlen/types';
import type { z } from 'zod';
import type { CapabilityRoute } from '../../contracts/capabilities.ts';
import type { EvaluationOffers, KernelExportDeclaration } from '../../contracts/kernel.ts';
import { createKernelError, type KernelFailure } from '../../contracts/results.ts';
import type { DocumentOffers, KernelRegistry, PluginLoading } from '../parts.ts';
import type { OperationOwner } from '../plugins/kernel-binding.ts';
import { buildCapabilitiesManifest } from './capabilities-manifest.ts';
import { deriveJsonSchema } from './derived-schemas.ts';

/** Tells what an evaluation can be looked at and exported as, and finds what a client asks for in it. */
export function createDocumentOffers(
  registry: Pick<KernelRegistry, 'kernels'>,
  plugins: Pick<PluginLoading, 'middleware' | 'transcoders'>,
): DocumentOffers {
  // Built once, so kernels or plugins added afterwards don't appear. A schema that can't be
  // expressed as JSON Schema throws here, before any offer is made.
  const capabilitiesManifest = buildCapabilitiesManifest(registry.kernels, plugins);
  return {
    capabilitiesManifest,
    getDocumentViewOffers,
    getDocumentExportOffers,
    resolveDocumentExportTarget: (owner, offers, target) =>
      resolveExportTarget(owner, offers, target, capabilitiesManifest.routes),
    selectDocumentView,
  };
}

const getDocumentViewOffers: DocumentOffers['getDocumentViewOffers'] = ({ binding }, offers) => {
  const kernel = binding?.kernel.entry;
  // Until a kernel is bound there is nothing to offer; that is an empty list, not an error.
  if (!kernel) return [];
  const offered = pickOffered(kernel.id, 'view', kernel.views, offers?.views);
  return offered.map(([id, { title, mimeType, optionsSchema }]) => {
    const instances = getOwn(offers?.instances ?? {}, id);
    const options = describeOptions(optionsSchema, `view:${kernel.id}:${id}`);
    // Without any instance, the view shows the whole.
    const choice = instances?.length ? { instances } : {};
    return { id, title, mimeType, ...choice, ...options };
  });
};

const getDocumentExportOffers: DocumentOffers['getDocumentExportOffers'] = (owner, offers) =>
  offeredExports(owner, offers).map(([id, { title, mimeType, extension, optionsSchema }]) => {
    const options = describeOptions(
      optionsSchema,
      `export:${owner.binding?.kernel.entry.id}:${id}`,
    );
    return { id, title, mimeType, extension, ...options };
  });

/**
 * Without a schema this is undefined, and spreading that adds no options key.
 */
function describeOptions(schema: z.ZodType | undefined, label: string) {
  return schema && { options: deriveJsonSchema(schema, label) };
}

/** An export's id, the extension of one export, or a format that a transcoder makes of one. */
function resolveExportTarget(
  owner: OperationOwner,
  offers: EvaluationOffers | undefined,
  target: string,
  routes: readonly CapabilityRoute[],
): ReturnType<DocumentOffers['resolveDocumentExportTarget']> {
  const kernel = owner.binding?.kernel.entry;
  const offered = offeredExports(owner, offers);
  // An id wins over an extension of the same name. If it is declared but not offered, the search
  // ends here instead of going on to extensions, so another export is never given in its place.
  const declared = getOwn(kernel?.exports ?? {}, target);
  if (declared) {
    return offered.some(([id]) => id === target)
      ? { success: true, format: declared.extension, exportId: target }
      : refuse('EXPORT_UNKNOWN', `Export ${target} is unavailable for this evaluation.`);
  }

  const idsOf = (format: string | undefined) =>
    offered.filter(([, { extension }]) => extension === format).map(([id]) => id);
  // Both callers pass at least one id, so the undefined check only narrows the type. The format is
  // the target asked for, which for a conversion differs from the export's extension.
  const choose = ([exportId, ...others]: string[], describe: (ids: string) => string) =>
    exportId === undefined || others.length > 0
      ? refuse('EXPORT_AMBIGUOUS', describe([exportId, ...others].join(', ')))
      : ({ success: true, format: target, exportId } as const);

  const direct = idsOf(target);
  if (direct.length > 0) {
    return choose(
      direct,
      (ids) => `Export extension ${target} matches ${ids}; select an export ID.`,
    );
  }
  // The first fitting route decides the source format, and other sources are not weighed against
  // it. Direct export routes have no sourceFormat, so idsOf finds nothing for them. Without a
  // binding, bare conversions match on the missing kernelId, but then no export is offered and
  // idsOf drops them too.
  const route = routes.find(
    ({ kernelId, targetFormat, sourceFormat }) =>
      kernelId === kernel?.id && targetFormat === target && idsOf(sourceFormat).length > 0,
  );
  if (route) {
    const { sourceFormat } = route;
    // Two exports of the same source format are refused rather than guessed between: ply from stl
    // fits both print and print-fine.
    return choose(
      idsOf(sourceFormat),
      (ids) =>
        `Route ${target} has multiple source exports for ${sourceFormat}: ${ids}; export an ID, then transcode.`,
    );
  }
  const lowerCase = target.toLowerCase(); // "STL" is what people and agents write
  // Comes last, so ids with capitals match as written first. The second call has a lowercase
  // target and therefore can't recurse again.
  if (lowerCase !== target) return resolveExportTarget(owner, offers, lowerCase, routes);
  const reachable = routes.filter(
    ({ kernelId, sourceFormat }) => kernelId === kernel?.id && idsOf(sourceFormat).length > 0,
  );
  // The set drops formats that several routes lead to, and keeps exports ahead of conversions.
  const available = new Set([
    ...offered.map(([id, { extension }]) => `${id} (${extension})`),
    ...reachable.map(({ targetFormat }) => targetFormat),
  ]);
  const names = [...available].join(', ') || 'none';
  return refuse('EXPORT_UNKNOWN', `Unknown export ${target}. Available: ${names}.`);
}

const selectDocumentView: DocumentOffers['selectDocumentView'] = (
  { binding },
  offers,
  requested,
) => {
  const declared = binding?.kernel.entry.views ?? {};
  // A missing list means every declared view, an empty one means none.
  const offered = offers?.views ?? Object.keys(declared);
  const view = requested.view ?? offered[0];
  if (view === undefined) {
    return refuse('VIEW_UNAVAILABLE', 'This evaluation offers no views.');
  }
  const declaration = getOwn(declared, view);
  // An undeclared view is refused here even if the evaluation offers it, whereas listing the views
  // would throw.
  if (!declaration || !offered.includes(view)) {
    return refuse(
      declaration ? 'VIEW_UNAVAILABLE' : 'VIEW_UNKNOWN',
      `View ${view} is unavailable for this evaluation.`,
    );
  }
  const instances = getOwn(offers?.instances ?? {}, view) ?? [];
  const instance = requested.instance ?? instances[0]?.id;
  // A view without instances refuses any that is asked for. If none is asked for either, the
  // selection leaves the key out and stands for the whole view.
  if (instance !== undefined && !instances.some(({ id }) => id === instance)) {
    return refuse('VIEW_UNAVAILABLE', `View ${view} does not offer instance ${instance}.`);
  }
  const { mimeType } = declaration;
  const selection = { view, mimeType, ...(instance !== undefined && { instance }) };
  return { success: true, selection };
};

function offeredExports(
  { binding }: OperationOwner,
  offers: EvaluationOffers | undefined,
): [string, KernelExportDeclaration][] {
  const kernel = binding?.kernel.entry;
  return kernel ? pickOffered(kernel.id, 'export', kernel.exports, offers?.exports) : [];
}

/** An offer that the kernel doesn't declare is a fault of the kernel. */
function pickOffered<Declaration>(
  kernelId: string,
  kind: 'view' | 'export',
  declared: Readonly<Record<string, Declaration>>,
  offered: readonly string[] = Object.keys(declared),
): [string, Declaration][] {
  // Keeps the order of the offer, not of the declaration, so a kernel can put another view first.
  return offered.map((id) => {
    const declaration = getOwn(declared, id);
    if (!declaration) throw new TypeError(`Kernel ${kernelId} offered unknown ${kind} ${id}.`);
    return [id, declaration];
  });
}

function refuse(code: KernelIssueCode, message: string): KernelFailure {
  return createKernelError([{ message, code, type: 'kernel', severity: 'error' }]);
}
