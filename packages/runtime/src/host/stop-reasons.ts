import { abortReason } from '../contracts/document-abort.ts';
import { OperationAbortedError, OperationTimeoutError } from '../contracts/operation-errors.ts';

/** What an operation's signal is aborted with, for one of `abortReason` as it came over the wire. */
export function stopErrorOf(reason: number): Error {
  return reason === abortReason.timeout
    ? new OperationTimeoutError('operation', "The operation wasn't done in time.")
    : new OperationAbortedError();
}

/** Whether a deadline passed, rather than that nobody wants the result any more. */
export function isTimeout(signal: AbortSignal): boolean {
  return signal.reason instanceof OperationTimeoutError;
}
