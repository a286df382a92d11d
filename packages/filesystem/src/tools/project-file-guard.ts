import { CodedError } from '@zorlen/core';
import { projectFileAt } from '../project-files.ts';

/** Refuses new bytes that would break a file which makes the folder a project. */
export function assertKeepsProject(path: string, bytes: Uint8Array): void {
  const refusal = projectFileAt(path)?.check(bytes);
  if (refusal !== undefined) throw new CodedError('validationError', refusal);
}

export function assertDeletable(path: string): void {
  const file = projectFileAt(path);
  if (!file) return;
  const message = `${file.path} is the ${file.title} and cannot be deleted; edit it instead.`;
  throw new CodedError('validationError', message);
}
