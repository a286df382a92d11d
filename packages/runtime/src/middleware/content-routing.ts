import { getOwn } from '@zorlen/core';
import {
  normalizeRuntimeContent,
  RuntimeContentUnsupportedError,
  type ContentOperation,
  type RuntimeContent,
  type RuntimeContentDeclaration,
  type RuntimeContentRequest,
} from '../contracts/content/content-request.ts';
import type { ResolvedMiddleware } from '../contracts/middleware.ts';
import type { KernelRegistration } from '../contracts/registrations.ts';
import { createKernelError, type KernelFailure } from '../contracts/results.ts';

/** A view or an export of a kernel, as far as its content is concerned. */
export interface ContentTarget {
  readonly kind: 'views' | 'exports';
  /** A view's media type, or an export's file extension. */
  readonly format: string;
  /** What the kernel supplies itself. */
  readonly native: RuntimeContentDeclaration;
}

export function viewTarget(kernel: KernelRegistration, view: string): ContentTarget {
  const { mimeType = '', content = [] } = getOwn(kernel.views, view) ?? {};
  return { kind: 'views', format: mimeType, native: content };
}

export function exportTarget(kernel: KernelRegistration, exportId: string): ContentTarget {
  const { extension = '', content = [] } = getOwn(kernel.exports, exportId) ?? {};
  return { kind: 'exports', format: extension, native: content };
}

/** What the target can carry: the kernel's own content, and what middleware adds to it. */
export function supportedContent(
  target: ContentTarget,
  middleware: readonly ResolvedMiddleware[],
): RuntimeContentDeclaration {
  const enabled = middleware.filter((entry) => entry.enabled);
  return [...new Set([...target.native, ...enabled.flatMap((entry) => addedTo(target, entry))])];
}

export function validateRuntimeContent(
  operation: ContentOperation,
  supported: RuntimeContentDeclaration,
  request: RuntimeContentRequest | undefined,
): { readonly success: true; readonly content: RuntimeContent } | KernelFailure {
  try {
    return { success: true, content: normalizeRuntimeContent(operation, supported, request) };
  } catch (error) {
    if (!(error instanceof RuntimeContentUnsupportedError)) throw error;
    const { message } = error;
    return createKernelError([
      { message, code: 'RUNTIME_CONTENT_UNSUPPORTED', type: 'runtime', severity: 'error' },
    ]);
  }
}

/**
 * The middleware that take part in rendering or exporting the target. One that only adds content is left out
 * unless that content is asked for and the kernel doesn't supply it.
 */
export function middlewareFor(
  target: ContentTarget,
  content: RuntimeContent,
  middleware: readonly ResolvedMiddleware[],
): readonly ResolvedMiddleware[] {
  return middleware.filter(
    (entry) =>
      entry.enabled &&
      (!addsContentTo(target, entry) ||
        addedTo(target, entry).some((key) => content[key] && !target.native.includes(key))),
  );
}

function addedTo({ kind, format }: ContentTarget, { middleware }: ResolvedMiddleware) {
  return getOwn(middleware.content?.[kind] ?? {}, format) ?? [];
}

function addsContentTo({ kind }: ContentTarget, { middleware }: ResolvedMiddleware): boolean {
  return middleware.content?.[kind] !== undefined;
}

/**
 * Chooses the middleware of an export whose files are converted afterwards. Content goes into what the kernel exports,
 * since the converted files may have no place for it; everything else wraps the conversion too.
 */
export function middlewareForTranscoding(
  source: ContentTarget,
  content: RuntimeContent,
  middleware: readonly ResolvedMiddleware[],
): {
  readonly source: readonly ResolvedMiddleware[];
  readonly outer: readonly ResolvedMiddleware[];
} {
  const { true: adding = [], false: others = [] } = Object.groupBy(
    middlewareFor(source, content, middleware),
    (entry) => `${addsContentTo(source, entry)}`,
  );
  return { source: adding, outer: others };
}
