import { codeOf, memberAt, messageOf, sameBytes } from '@zorlen/core';
import type { CheckedResult } from '@zorlen/types';
import { planParameterChange } from '../changes/plan.ts';
import type { ParameterSnapshot } from '../changes/snapshot.ts';
import type { FailedOutcome, ParameterSetContext, Step, WriteKind } from './context.ts';
import { plannedRequest, recordLineage } from './lineage.ts';

/** Conflicting writes of one request before it is given up. */
const MAX_ATTEMPTS = 3;

/** Plans the active request. Either that settles it, or there is a change to commit. */
export function plan(context: ParameterSetContext): Step {
  const { requestId } = context.active!.request;
  const planned = planParameterChange({
    current: context.current!,
    request: plannedRequest(context, context.active!),
  });
  if (planned.status === 'rejected') return failed(context, 'rejected', planned);
  if (planned.status === 'unchanged') return committed(context, planned.current, 'durable-no-op');
  const { proposed, confirmation } = planned;
  return {
    context: { change: planned },
    reports: confirmation
      ? [{ type: 'confirmation-required', requestId, proposed, ...confirmation }]
      : [],
  };
}

/** What a finished write means: an outcome, or another attempt from the record as it is now. */
export function commitFinished(context: ParameterSetContext, result: CheckedResult): Step {
  const { proposed } = context.change!;
  if (result.status !== 'conflict') {
    return committed(
      context,
      proposed,
      result.status === 'applied' ? 'applied' : 'authority-no-op',
    );
  }
  const attempts = context.attempts + 1;
  if (attempts < MAX_ATTEMPTS) {
    return { context: { attempts, refresh: context.refresh ?? 'record' } };
  }
  const message = 'The parameter record changed during three checked write attempts.';
  return failed(context, 'rejected', { code: 'RECORD_CONFLICT', message });
}

/** Whether a failed write surely left the record as it was. Else only the record can tell. */
export function isKnownNotApplied(error: unknown): boolean {
  return memberAt(error, 'applicationState') === 'known-not-applied';
}

export function commitFailed(context: ParameterSetContext, error: unknown): Step {
  const reason = reasonOf(error, 'WRITE_FAILED');
  const wasTried = reason.code !== 'CONFIRMATION_REQUIRED';
  return failed(context, wasTried ? 'known-not-applied-failure' : 'rejected', reason);
}

/** Tells from the record what became of a write that ended unclearly. */
export function recoveredOutcome(context: ParameterSetContext, found: ParameterSnapshot): Step {
  const { write } = context.change!;
  if (holds(found, write.data)) return committed(context, found, 'reconciled');
  if (holds(found, context.current!.bytes)) {
    const message = 'The parameter record still holds the bytes this change was planned from.';
    return failed(context, 'known-not-applied-failure', { code: 'WRITE_FAILED', message });
  }
  const message =
    'The parameter record holds bytes this actor did not write; the write outcome is unknown.';
  return failed(context, 'indeterminate', { code: 'UNKNOWN_APPLICATION', message });
}

export function recoveryFailed(context: ParameterSetContext, error: unknown): Step {
  const message = `The parameter record cannot be read; the write outcome is unknown. ${messageOf(error)}`;
  return failed(context, 'indeterminate', { code: 'UNKNOWN_APPLICATION', message });
}

/** Whether a snapshot was made from these bytes, or from no file at all. */
export function holds({ bytes }: ParameterSnapshot, expected: Uint8Array | null): boolean {
  return bytes && expected ? sameBytes(bytes, expected) : bytes === expected;
}

/** Tells the outcome of the active request, and lets go of it. */
export function settle(context: ParameterSetContext): Step {
  const lineage = recordLineage(context);
  return {
    context: { lineage, active: undefined, change: undefined },
    reports: [{ type: 'settled', outcome: context.outcome! }],
  };
}

interface Reason {
  readonly code: string;
  readonly message: string;
}

export function reasonOf(error: unknown, fallback: string): Reason {
  return { code: codeOf(error) ?? fallback, message: messageOf(error) };
}

function failed(
  { active }: ParameterSetContext,
  status: FailedOutcome['status'],
  { code, message }: Reason,
): Step {
  const { requestId } = active!.request;
  return { context: { outcome: { status, requestId, code, message } } };
}

/** The snapshot that holds what was requested becomes the current one. */
function committed(
  { active }: ParameterSetContext,
  current: ParameterSnapshot,
  write: WriteKind,
): Step {
  const { requestId } = active!.request;
  const { identity: revision } = current;
  return { context: { current, outcome: { status: 'committed', requestId, revision, write } } };
}
