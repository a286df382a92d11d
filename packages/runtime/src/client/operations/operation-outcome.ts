/*
 * Turns the reason why an operation settled into the outcome that telemetry reports. Control
 * enters at `outcomeOf`, which switches over the reason's type; results, rejections and host exits
 * go on to helpers. A host exit can arrive as a transport close or inside a
 * `RuntimeTerminatedError`, and both paths meet in `hostExitOutcome`, so they yield the same
 * shape. Errors are reduced to codes on the way, and `recordOf` later puts the outcome into the
 * operation's record.
 */
import { stableErrorCode } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import { OperationAbortedError, OperationTimeoutError } from '../../contracts/operation-errors.ts';
import { readResourceLimit, type ReachedLimit } from '../resource-limit.ts';
import { RuntimeTerminatedError } from '../runtime-terminated-error.ts';
import type { HostExitDetail, RuntimeCloseRecord } from '../transports/runtime-transport.ts';

/** Why nobody waits for an operation any more. */
export type SettleReason =
  | { readonly type: 'result'; readonly result: OperationResult }
  | { readonly type: 'superseded' }
  /** The client's deadline passed. */
  | { readonly type: 'deadline'; readonly phase: string }
  /** The host stopped it. */
  | { readonly type: 'abort-notice'; readonly code: string; readonly phase: string }
  | { readonly type: 'closed' }
  | TerminationReason
  /** The host answered, but its answer could not be taken. */
  | { readonly type: 'materialise-failed'; readonly error: unknown }
  | { readonly type: 'rejected'; readonly error: unknown };

/** Why the client itself ended. */
export type TerminationReason =
  | { readonly type: 'terminated-by-caller' }
  | { readonly type: 'transport-closed'; readonly close: RuntimeCloseRecord };

export interface OperationResult {
  readonly success: boolean;
  readonly issues: readonly KernelIssue[];
}

/** How an operation ended for its caller, as telemetry tells it: no paths, no messages. */
export type OperationOutcome =
  | { readonly type: 'succeeded' }
  | { readonly type: 'issue'; readonly code: string }
  | { readonly type: 'superseded' }
  | { readonly type: 'timed-out'; readonly phase: string }
  | { readonly type: 'cancelled' }
  | { readonly type: 'abandoned'; readonly reason: 'closed' | 'terminated' }
  | {
      readonly type: 'terminated';
      readonly close: RuntimeCloseRecord['cause'];
      readonly detail?: TerminationDetail;
    }
  | { readonly type: 'discarded'; readonly code: string }
  | { readonly type: 'failed'; readonly code: string };

/**
 * Here `exceeded` is a limit that `readResourceLimit` has accepted; `limitOf` takes a terminated
 * operation's limit from it.
 */
export type TerminationDetail = Pick<HostExitDetail, 'phase' | 'exitCode' | 'released'> & {
  readonly exceeded?: ReachedLimit;
};

export function outcomeOf(reason: SettleReason): OperationOutcome {
  switch (reason.type) {
    case 'result':
      return resultOutcome(reason.result);
    case 'superseded':
      return { type: 'superseded' };
    case 'deadline':
      return { type: 'timed-out', phase: reason.phase };
    case 'abort-notice':
      // A stop by the host counts as a timeout under this one code and keeps its phase; with any
      // other code it is a cancellation and the phase is dropped.
      return reason.code === 'OPERATION_TIMEOUT'
        ? { type: 'timed-out', phase: reason.phase }
        : { type: 'cancelled' };
    case 'closed':
      return { type: 'abandoned', reason: 'closed' };
    case 'terminated-by-caller':
      return { type: 'abandoned', reason: 'terminated' };
    case 'transport-closed':
      return reason.close.cause === 'host-exit'
        ? hostExitOutcome(reason.close)
        : { type: 'terminated', close: reason.close.cause };
    case 'materialise-failed':
      return { type: 'discarded', code: stableErrorCode(reason.error) };
    case 'rejected':
      return rejectionOutcome(reason.error);
  }
}

function resultOutcome({ success, issues }: OperationResult): OperationOutcome {
  // The first issue of severity `error` names the outcome: warning A, error B, error C gives B.
  // When `success` is true the issues aren't searched, whatever they hold.
  const failure = success ? undefined : issues.find(({ severity }) => severity === 'error');
  return failure ? { type: 'issue', code: failure.code } : { type: 'succeeded' };
}

function rejectionOutcome(error: unknown): OperationOutcome {
  if (error instanceof OperationTimeoutError) return { type: 'timed-out', phase: error.phase };
  if (error instanceof OperationAbortedError) return { type: 'cancelled' };
  // Errors of other classes leave here, which narrows `error` so that `causeKind` and `detail` can
  // be read below.
  if (!(error instanceof RuntimeTerminatedError)) {
    return { type: 'failed', code: stableErrorCode(error) };
  }
  if (error.causeKind === 'explicit') return { type: 'abandoned', reason: 'terminated' };
  if (error.detail) return hostExitOutcome(error.detail);
  // Without exit detail, `operation-timeout` keeps its name and every remaining cause becomes
  // `wire-failure`, even `transport-closed`.
  const close = error.causeKind === 'operation-timeout' ? error.causeKind : 'wire-failure';
  return { type: 'terminated', close };
}

function hostExitOutcome({
  phase,
  exitCode,
  released,
  exceeded,
}: HostExitDetail): OperationOutcome {
  // A malformed limit becomes undefined and is left out below, while the rest of the detail is
  // still reported.
  const limit = readResourceLimit(exceeded);
  // Absent values leave no key behind. The comparisons with undefined matter, since a plain truth
  // test would lose exit code 0 and `released: false`.
  const detail = {
    phase,
    ...(exitCode !== undefined && { exitCode }),
    ...(released !== undefined && { released }),
    ...(limit && { exceeded: limit }),
  };
  return { type: 'terminated', close: 'host-exit', detail };
}
