import { CodedError, codeOf } from '@zorlen/core';
import type { ApplicationState } from '@zorlen/types';

export interface FileSystemErrorOptions extends ErrorOptions {
  readonly applicationState?: ApplicationState;
}

/** A failure or refusal with an errno code. It names paths as the caller spelled them, never absolute ones. */
export class FileSystemError extends CodedError {
  /** Whether a failed change may be on disk all the same; absent where nothing was to be changed. */
  declare readonly applicationState?: ApplicationState;

  constructor(code: string, message: string, options: FileSystemErrorOptions = {}) {
    super(code, message, options);
    if (options.applicationState) this.applicationState = options.applicationState;
  }
}

/** "ELOOP: refusing to replace symbolic link: src/part.kcl" */
export function refusal(
  code: string,
  reason: string,
  path: string,
  options?: FileSystemErrorOptions,
): FileSystemError {
  return new FileSystemError(code, `${code}: ${reason}: ${path}`, options);
}

/** Whether a failure says that nothing is at the path. */
export function isNotFoundError(error: unknown): boolean {
  const code = codeOf(error);
  return code === 'ENOENT' || code === 'ENOTDIR';
}
