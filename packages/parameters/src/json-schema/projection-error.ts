import { CodedError } from '@zorlen/core';

/** A JSON Schema that doesn't become a parameter declaration. */
export class ProjectionError extends CodedError {
  /** JSON pointer into the authored schema, or the reference at fault. */
  readonly pointer: string;

  constructor(code: string, pointer: string, message: string) {
    super(code, message);
    this.pointer = pointer;
  }
}

/** Refuses what the parameter dialect can't say: leaving it out would admit values that the author ruled out. */
export function unsupported(what: string, pointer: string): never {
  const code = 'NATIVE_PROJECTION_UNSUPPORTED';
  const place = pointer === '' ? '' : ` at ${pointer}`;
  throw new ProjectionError(code, pointer, `${code}: ${what}${place}`);
}
