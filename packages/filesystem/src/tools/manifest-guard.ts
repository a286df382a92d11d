import { CodedError } from '@zorlen/core';
import { checkProjectManifestReplacement, projectManifestPath } from '@zorlen/project';

/** Refuses new bytes of the project manifest that would break it. */
export function assertManifestReplacement(path: string, bytes: Uint8Array): void {
  const refusal = isManifest(path) ? checkProjectManifestReplacement(bytes) : undefined;
  if (refusal !== undefined) throw new CodedError('validationError', refusal);
}

export function assertNotManifest(path: string): void {
  if (!isManifest(path)) return;
  const message = 'qiv.json is the project manifest and cannot be deleted; edit it instead.';
  throw new CodedError('validationError', message);
}

/** Many disks take other spellings for the same file. */
function isManifest(path: string): boolean {
  return path.toLowerCase() === projectManifestPath;
}
