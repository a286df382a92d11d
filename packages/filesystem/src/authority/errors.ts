import { CodedError } from '@zorlen/core';

/** Why somebody may not write a project's files, or no longer. */
export class NodeAuthorityWriterError extends CodedError {}
