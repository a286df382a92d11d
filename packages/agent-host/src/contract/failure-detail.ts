/*
 * Reduces any thrown value to a message and those of its code, status and details that have the
 * expected type.
 */
import { codeOf, isPlainRecord, messageOf } from '@zorlen/core';

export interface CodedFailure {
  readonly message: string;
  readonly code?: string;
  readonly status?: number;
  readonly details?: Readonly<Record<string, unknown>>;
}

/** What anything thrown tells of a run's failure. */
export function codedFailureDetail(error: unknown): CodedFailure {
  // `Object` turns null, undefined and primitives into objects, so that destructuring can't throw
  // on them.
  const { status, details } = Object(error) as {
    readonly status?: unknown;
    readonly details?: unknown;
  };
  const code = codeOf(error);
  return {
    message: messageOf(error),
    ...(code !== undefined && { code }),
    ...(typeof status === 'number' && { status }),
    ...(isPlainRecord(details) && { details }),
  };
}
