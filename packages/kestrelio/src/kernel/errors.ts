import type { TraceEntry } from '@zorlen/nurbs-kernel';

/** A modelling result that is wrong or can't be made. */
export class ModelingError extends Error {
  override name = 'ModelingError';
}

/** What a file asks for and the library can't do. */
export class NotImplementedError extends ModelingError {
  override name = 'NotImplementedError';
}

/** A step of the kernel that failed, told in terms of the operation that the model called. */
export class KernelError extends ModelingError {
  override name = 'KernelError';
  /** The public operation or its step, such as "Box" or "mass properties". */
  readonly operation: string;
  /** The kernel's own words. */
  readonly detail: string;
  /** The kernel's code for the failure, such as "SM_ERR_INVALID_INPUT". */
  readonly status: string | null;
  /** What to change in the model. */
  readonly hint: string | null;
  /** What the kernel did in the failed step, as far as it is known. */
  trace: readonly TraceEntry[] = [];

  constructor(
    operation: string,
    detail: string,
    status: string | null = null,
    hint: string | null = null,
  ) {
    // What can't be built at all says itself what to do instead.
    const fitting = status === 'SM_ERR_NOT_SUPPORTED' ? null : hint;
    const advice = fitting && !detail.includes(fitting) ? ` (${fitting})` : '';
    super(`${operation}: ${detail}${advice}`);
    this.operation = operation;
    this.detail = detail;
    this.status = status;
    this.hint = fitting;
  }
}

/** A risky step that crashed or took too long, here or in the worker that tried it. */
export class _KernelFault extends ModelingError {
  override name = '_KernelFault';
  readonly reason: string;
  /** Whether it happened in this thread's own kernel. */
  readonly here: boolean;
  readonly timedOut: boolean;

  constructor(operation: string, reason: string, hint: string, here = false) {
    super(`${operation}: ${reason}; ${hint}`);
    this.reason = reason;
    this.here = here;
    this.timedOut = reason.startsWith('the kernel did not finish');
  }
}

/** The error for a use of a kernel object that was freed, named by a word such as "body". */
export function _disposed(what: string): Error {
  return new Error(`the ${what} was disposed and can't be used any more`);
}
