import { CodedError } from '@zorlen/core';

/** An edit that can't be made. Nothing was written, and the error says so like those of a checked write. */
export class ParameterEditError extends CodedError {
  readonly applicationState = 'known-not-applied';
}

/** Adds the field that a refusal is about, for whoever gave several. */
export function refusalAt(pointer: string, error: unknown): unknown {
  if (!(error instanceof ParameterEditError)) return error;
  return new ParameterEditError(error.code, `${pointer}: ${error.message}`);
}
