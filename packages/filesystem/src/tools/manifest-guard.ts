/*
 * Protects the project manifest from replacements that would break it and from deletion, by
 * throwing a CodedError with 'validationError'; other paths pass untouched.
 */
import { CodedError } from '@zorlen/core';
import { checkProjectManifestReplacement } from '@zorlen/project';
import { isProjectManifest } from '../policy.ts';

/** Refuses new bytes of the project manifest that would break it. */
export function assertManifestReplacement(path: string, bytes: Uint8Array): void {
  // An undefined refusal means that the bytes may be written.
  const refusal = isProjectManifest(path) ? checkProjectManifestReplacement(bytes) : undefined;
  if (refusal !== undefined) throw new CodedError('validationError', refusal);
}

export function assertNotManifest(path: string): void {
  if (!isProjectManifest(path)) return;
  const message = 'qiv.json is the project manifest and cannot be deleted; edit it instead.';
  throw new CodedError('validationError', message);
}
