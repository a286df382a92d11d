/*
 * Boils the end of an operation down to one outcome and, where there is one, an error code. A
 * throw is judged together with the abort signal, whereas a returned value is judged by its own
 * success flag alone.
 */
import { stableErrorCode } from '@zorlen/core';
import type { KernelFailure } from '../../contracts/results.ts';
import { isTimeout } from '../stop-reasons.ts';
import type { OperationRoot, OperationSettlement } from './operations.ts';

/** How an operation's work ended: by a value or by a throw. */
export type WorkEnd = { readonly value: unknown } | { readonly error: unknown };

export function settleOperation(
  { operation, operationId }: OperationRoot,
  end: WorkEnd,
  signal: AbortSignal,
): OperationSettlement {
  const settled = { operation, operationId };
  // The key is tested rather than its value, so a thrown undefined still counts as a throw.
  if ('error' in end) {
    if (!signal.aborted) {
      return { ...settled, outcome: 'failed', errorType: stableErrorCode(end.error) };
    }
    return { ...settled, outcome: isTimeout(signal) ? 'timed-out' : 'cancelled' };
  }
  const { value: answer } = end;
  if (!isResult(answer)) return { ...settled, outcome: 'cancelled' }; // nobody wanted it any more
  if (answer.success) return { ...settled, outcome: 'succeeded' };
  // Issues A (warning) and B (error) give B; A alone gives A; an empty list leaves errorType out.
  const issue = answer.issues.find(({ severity }) => severity === 'error') ?? answer.issues[0];
  return { ...settled, outcome: 'issue', ...(issue && { errorType: issue.code }) };
}

function isResult(value: unknown): value is { readonly success: true } | KernelFailure {
  return typeof (value as { success?: unknown } | undefined)?.success === 'boolean';
}
