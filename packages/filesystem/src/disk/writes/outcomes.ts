// How the failure of a change tells whether the change may be on disk all the same.
import { codeOf } from '@zorlen/core';
import type { EntryReceipt } from '@zorlen/types';
import { FileSystemError } from '../../errors.ts';
import { rootedError } from '../system-errors.ts';

/** Wraps what went wrong after the disk may have been changed. */
export function potentiallyApplied(cause: unknown): FileSystemError {
  const message = 'Checked write may have been applied.';
  return new FileSystemError('CHECKED_WRITE_POTENTIALLY_APPLIED', message, { cause });
}

export function notVerified(): FileSystemError {
  const message = 'committed bytes could not be verified';
  return new FileSystemError('WRITE_VERIFICATION_FAILED', message);
}

export function mayBeApplied(error: unknown): boolean {
  const code = codeOf(error);
  return code === 'CHECKED_WRITE_POTENTIALLY_APPLIED' || code === 'WRITE_VERIFICATION_FAILED';
}

export function failedReceipt(error: unknown, path: string): EntryReceipt {
  const outcome = mayBeApplied(error) ? 'uncertain' : 'failed';
  return { outcome, error: rootedError(error, path) };
}
