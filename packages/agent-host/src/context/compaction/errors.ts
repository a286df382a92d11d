import { CodedError } from '@zorlen/core';
import type { CompactionDetails } from '../../contract/rows.ts';

/** Codes with which a chat is told to be too long for its model. */
export const compactionRefusals: ReadonlySet<string> = new Set([
  'CONTEXT_TOO_LONG',
  'SUMMARY_UNAVAILABLE',
]);

/** Ends the run: its model can't be asked with this history. */
export class HostCompactionError extends CodedError {
  readonly details: CompactionDetails;

  constructor(code: string, message: string, details: CompactionDetails, options?: ErrorOptions) {
    super(code, message, options);
    this.details = details;
  }
}
