import { CodedError } from '@zorlen/core';

/** An edit that can't be made. Nothing was written, and the error says so like those of a checked write. */
export class ParameterEditError extends CodedError {
  readonly applicationState = 'known-not-applied';
}
