/*
 * Turns an error from a model into an issue that clients can read. `createModelIssue` gives the
 * general form, and only a `GranulithError` gets a code from the table and further details. An
 * exceeded instruction limit overrides the table.
 */
import type { JsonObject } from '@zorlen/core';
import { createModelIssue, type ModelRun } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { GranulithError, type GranulithErrorCode } from '@zorlen/voxels';
import { kernelId } from './identity.ts';

/**
 * The record has to cover the whole union, so a code that the library adds fails to compile until
 * it has an entry.
 */
const issueCodes: Readonly<Record<GranulithErrorCode, KernelIssue['code']>> = {
  GRANU_INVALID_ARGUMENT: 'RUNTIME',
  GRANU_MESH_TOO_LARGE: 'RESOURCE_LIMIT',
  GRANU_LANE_LOOSENED: 'REPRESENTATION_UNSUPPORTED',
  GRANU_WASM_INIT_FAILED: 'KERNEL_BINDING_FAILED',
  GRANU_THREAD_LOST: 'RESOURCE_LIMIT',
  GRANU_DISPOSED: 'KERNEL_BINDING_FAILED',
};

/** What was thrown, at the model's own line, with the runtime's code. */
export function createGranulithIssue(
  error: unknown,
  run: Omit<ModelRun, 'kernelId'> = {},
): KernelIssue {
  const issue = createModelIssue(error, { kernelId, ...run });
  if (!(error instanceof GranulithError)) return issue;
  // The library reports this limit as an invalid argument, which the table alone would turn into
  // `RUNTIME`.
  const limit = tapeLimitOf(error);
  return {
    ...issue,
    code: limit ? 'RESOURCE_LIMIT' : issueCodes[error.code],
    details: {
      ...issue.details,
      granuCode: error.code,
      ...limit,
      ...(error.code === 'GRANU_LANE_LOOSENED' && {
        refusal: 'GRANULITH_LANE_LOOSENED',
        granuMessage: error.message,
      }),
    },
  };
}

/** The limit that stops a body of endless operations, as clients read it. */
function tapeLimitOf({ code, message }: GranulithError): JsonObject | undefined {
  if (code !== 'GRANU_INVALID_ARGUMENT') return undefined;
  // "exceeds its maximum of 65536 instructions" gives "65536". Without a match the empty list
  // leaves `maximum` undefined.
  const [, maximum] = /exceeds its maximum of (\d+) instructions/.exec(message) ?? [];
  if (maximum === undefined) return undefined;
  return {
    limit: 'granulith.tape.instructions',
    unit: '{instruction}',
    maximum: Number(maximum),
    demand: { kind: 'unknown' },
    origin: 'default',
  };
}
