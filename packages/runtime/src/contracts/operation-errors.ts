import { CodedError } from '@zorlen/core';

/** An operation wasn't done in time. */
export class OperationTimeoutError extends CodedError {
  /** What the operation was doing. */
  readonly phase: string;

  constructor(phase: string, message: string) {
    super('OPERATION_TIMEOUT', message);
    this.phase = phase;
  }
}

/** Nobody waits for the operation any more: its caller, its document or its host gave it up. */
export class OperationAbortedError extends CodedError {
  readonly phase: string | undefined;

  constructor(phase?: string, message = 'The operation was aborted.') {
    super('OPERATION_ABORTED', message);
    this.phase = phase;
  }
}

export class RuntimeAlreadyInitializedError extends CodedError {
  constructor() {
    super('RUNTIME_ALREADY_INITIALIZED', 'The runtime host is initialized already.');
  }
}

/**
 * Milliseconds between an operation's deadline and the end of its host. Native work that looks for an
 * abort stops within them; a host that is still silent then hangs.
 */
export const operationTimeoutRecoveryGrace = 5000;
