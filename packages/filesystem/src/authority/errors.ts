import { CodedError } from '@zorlen/core';

/** Why somebody may not write a project's files, or no longer. */
export class NodeAuthorityWriterError extends CodedError {}

export function alreadyOwned(): NodeAuthorityWriterError {
  return new NodeAuthorityWriterError(
    'AUTHORITY_ALREADY_OWNED',
    'Another process writes to this folder. Close the project there first.',
  );
}
