import { CodedError } from '@zorlen/core';

/** What was stored isn't what it says it is. Computing again mends it. */
export class CacheCorruptionError extends CodedError {
  constructor(message: string, options?: ErrorOptions) {
    super('COMPUTE_CACHE_CORRUPT', message, options);
  }
}

/** A result that had to be stored and pinned is not. */
export function requiredFailure(message: string, cause: unknown): CodedError {
  return new CodedError('COMPUTE_REQUIRED_FAILED', message, { cause });
}
