/*
 * Turns a request into a rejection, a finding that nothing changes, or a write together with the
 * snapshot it leads to. The request's shape is checked first, then its base, then the group rules,
 * and after that the new record is computed and serialized. Errors thrown on the way become
 * rejections, so callers look at the status.
 */
import { codeOf, messageOf, recordDigestOf, sameBytes, type ContentDigest } from '@zorlen/core';
import type { CheckedWrite } from '@zorlen/types';
import { readParameterRecord, serializeParameterRecord } from '../record/record.ts';
import { staleField } from '../values/group-merge.ts';
import { conflictsWithBase } from './base.ts';
import { groupOperationRejection } from './group-rules.ts';
import { planParameterRecord } from './record-planner.ts';
import { validRequestShape, type ParameterOperation, type ParameterRequest } from './request.ts';
import { resolveParameterSnapshot, type ParameterSnapshot } from './snapshot.ts';

export type ParameterPlan =
  | PlanRejection
  | { readonly status: 'unchanged'; readonly current: ParameterSnapshot }
  | PreparedPlan;

export interface PlanRejection {
  readonly status: 'rejected';
  readonly code: string;
  readonly message: string;
}

export interface PreparedPlan {
  readonly status: 'prepared';
  /** What the write leads to. */
  readonly proposed: ParameterSnapshot;
  readonly write: CheckedWrite;
  /** Present when the requester has to agree to exactly this plan. */
  readonly confirmation?: { readonly planFingerprint: ContentDigest };
}

/** Decides what a request writes. It writes nothing itself. */
export function planParameterChange({
  current,
  request,
}: {
  readonly current: ParameterSnapshot;
  readonly request: ParameterRequest;
}): ParameterPlan {
  if (!validRequestShape(request)) return rejected('INVALID_REQUEST', 'Invalid parameter request.');
  try {
    // Comes before the group rules, so an outdated field is reported as stale first. It is thrown
    // to share the conversion below.
    if (conflictsWithBase(current, request)) throw staleField();
    const refusal = groupOperationRejection(request, current);
    if (refusal) return { status: 'rejected', ...refusal };
    return prepare(current, request.operation);
  } catch (error) {
    return rejected(codeOf(error) ?? 'PLAN_FAILED', messageOf(error));
  }
}

function prepare(current: ParameterSnapshot, operation: ParameterOperation): ParameterPlan {
  const planned = planParameterRecord(current, operation);
  const data = serializeParameterRecord(planned);
  const needsConfirmation = operation.kind === 'source-unit';
  // Without a file there are no bytes to compare, so even a plan that changes no value is written.
  // A choice of unit isn't cut short here and still asks for consent.
  if (!needsConfirmation && current.bytes && sameBytes(current.bytes, data)) {
    return { status: 'unchanged', current };
  }
  // Reads the new bytes back, since a record that can be written might be too large to load.
  const read = readParameterRecord(data);
  if (read.status !== 'current') {
    return rejected(
      'RECORD_LIMIT',
      `The saved parameter values would grow too large: ${read.error}`,
    );
  }
  const { path } = current;
  const proposed = resolveParameterSnapshot({ ...current, bytes: data });
  // The expected bytes are a copy, or null for a missing file. The fingerprint covers the
  // snapshots before and after, so consent to one plan doesn't fit another.
  return {
    status: 'prepared',
    proposed,
    write: {
      path,
      data,
      preconditions: [{ path, expected: current.bytes && new Uint8Array(current.bytes) }],
    },
    ...(needsConfirmation && {
      confirmation: { planFingerprint: recordDigestOf([current.identity, proposed.identity]) },
    }),
  };
}

function rejected(code: string, message: string): PlanRejection {
  return { status: 'rejected', code, message };
}
