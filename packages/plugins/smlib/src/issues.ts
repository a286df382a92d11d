/*
 * Turns what a model run threw into an issue for the user. The shared helper builds the issue, and
 * the error's name and the kernel's own failure fields are then spread over its details, so they
 * win where keys coincide.
 */
import type { JsonObject } from '@zorlen/core';
import { createModelIssue, type ModelRun } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { kernelId } from './identity.ts';

/** What was thrown, at the model's own line, with what the kernel tells of its failure. */
export function formatSmlibError(
  error: unknown,
  run: Omit<ModelRun, 'kernelId'> = {},
): KernelIssue {
  const issue = createModelIssue(error, { kernelId, ...run });
  return {
    ...issue,
    details: {
      ...issue.details,
      ...(error instanceof Error && { errorName: error.name }),
      ...kernelFailureOf(error),
    },
  };
}

function kernelFailureOf(error: unknown): JsonObject {
  // Anything can be thrown; null and undefined would break the destructuring.
  const { operation, status, hint } = (error ?? {}) as Readonly<Record<string, unknown>>;
  if (typeof operation !== 'string') return {};
  return {
    operation,
    ...(typeof status === 'string' && { status }),
    ...(typeof hint === 'string' && { hint }),
  };
}
