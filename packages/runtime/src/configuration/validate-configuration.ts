/*
 * Checks one form submission against its definition, and answers with either the issues or the
 * frozen output and its digest. The request is checked before the schema sees the value: first the
 * manifest digest, then the revision, then the pointers against the value. Both kinds of answer
 * repeat the request's digest and revision, so a caller can match them to the state of its form.
 */
import {
  cloneBoundedJson,
  deepFreeze,
  formatPointer,
  recordDigestOf,
  type ContentDigest,
  type JsonValue,
} from '@zorlen/core';
import type { ConfigurationDefinition } from './define-configuration.ts';
import { assertPointers } from './explicit-pointers.ts';
import { configurationLimits } from './limits.ts';
import type { StandardIssue } from './standard-schema.ts';

export interface ConfigurationRequest<Output> {
  readonly definition: ConfigurationDefinition<Output>;
  /** The digest of the definition that the form was built from. */
  readonly manifestDigest: string;
  /** The form's own counter, which comes back with the answer. */
  readonly formRevision: number;
  readonly value: JsonValue;
  /** The places that a person filled in, as JSON pointers. */
  readonly explicitPointers: readonly string[];
  readonly signal?: AbortSignal | undefined;
}

export type ConfigurationValidation<Output> = {
  readonly manifestDigest: string;
  readonly formRevision: number;
} & (
  | { readonly type: 'invalid'; readonly issues: readonly ConfigurationIssue[] }
  | { readonly type: 'valid'; readonly value: Output; readonly effectiveDigest: ContentDigest }
);

export interface ConfigurationIssue {
  readonly code: 'STANDARD_SCHEMA';
  readonly message: string;
  readonly pointer: string;
}

/** Checks what a person filled in. A stale or malformed request is thrown, wrong values are an answer. */
export async function validateConfiguration<Output>({
  definition,
  manifestDigest,
  formRevision,
  value,
  explicitPointers,
  signal,
}: ConfigurationRequest<Output>): Promise<ConfigurationValidation<Output>> {
  // From here on only these copies are used, so a caller that changes its own objects during the
  // awaits below doesn't affect the check.
  const ownValue = cloneBoundedJson(value, configurationLimits);
  const pointers = cloneBoundedJson(explicitPointers, configurationLimits);
  if (!Array.isArray(pointers)) throw new Error('INVALID_POINTERS');
  signal?.throwIfAborted();
  if (manifestDigest !== (await definition.manifestDigest())) throw new Error('MANIFEST_CHANGED');
  if (!Number.isSafeInteger(formRevision) || formRevision < 0) throw new Error('INVALID_REVISION');
  assertPointers(pointers, ownValue);

  const result = await definition.schema['~standard'].validate(ownValue);
  // The validator isn't given the signal, so an abort during its run is noticed only here.
  signal?.throwIfAborted();
  const request = { manifestDigest, formRevision };
  // Presence decides: even an empty list of issues makes the answer invalid.
  if (result.issues) return { type: 'invalid', ...request, issues: result.issues.map(issueOf) };
  // The digest below is taken of the schema's output and not of what was sent, so defaults or
  // conversions that the schema applied count in it.
  const output = deepFreeze(cloneBoundedJson(result.value, configurationLimits));
  return { type: 'valid', ...request, value: output, effectiveDigest: recordDigestOf(output) };
}

function issueOf({ message, path = [] }: StandardIssue): ConfigurationIssue {
  // A step is a bare key or an object that holds one: `['size', { key: 0 }]` becomes `['size',
  // '0']`.
  const keys = path.map((step) => String(typeof step === 'object' ? step.key : step));
  return { code: 'STANDARD_SCHEMA', message, pointer: formatPointer(keys) };
}
