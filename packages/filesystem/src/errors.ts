import { CodedError, isNotFoundError, isPlainRecord } from '@zorlen/core';
import type { ApplicationState } from '@zorlen/types';

/** A failure or refusal with an errno code. It names paths as the caller spelled them, never absolute ones. */
export class FileSystemError extends CodedError {}

/** "ELOOP: refusing to replace symbolic link: src/part.kcl" */
export function refusal(
  code: string,
  reason: string,
  path: string,
  options?: ErrorOptions,
): FileSystemError {
  return new FileSystemError(code, `${code}: ${reason}: ${path}`, options);
}

/** What a look at a path answers, or nothing when nothing is there. */
export async function ifAny<Result>(look: Promise<Result>): Promise<Result | undefined> {
  try {
    return await look;
  } catch (error) {
    if (isNotFoundError(error)) return undefined;
    throw error;
  }
}

/** Marks a failed change with whether it may be on disk all the same. */
export function withCheckedWriteApplicationState(
  error: unknown,
  applicationState: ApplicationState,
): Error & { readonly applicationState: ApplicationState } {
  const marked: Error & { metadata?: unknown } =
    error instanceof Error ? error : new Error(String(error));
  const metadata = isPlainRecord(marked.metadata) ? marked.metadata : {};
  // Errors cross a port as a record that keeps their metadata, but none of their other fields.
  return Object.assign(marked, { applicationState, metadata: { ...metadata, applicationState } });
}
