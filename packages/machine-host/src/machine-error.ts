import { CodedError } from '@zorlen/core';

/** A failure of the machines' host or of what drivers are lent: its message is its code, so that both read the same. */
export class MachineError extends CodedError {
  constructor(code: string, cause?: unknown) {
    super(code, code, cause === undefined ? undefined : { cause });
  }
}
