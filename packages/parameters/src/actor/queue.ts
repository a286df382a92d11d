import { isEqual, isPlainRecord } from '@zorlen/core';
import { isValueEdit, validRequestShape, type ParameterRequest } from '../changes/request.ts';
import type { ParameterSetContext, ParameterSetReport, QueuedRequest, Step } from './context.ts';
import { isUncertain } from './routing.ts';

/** Enough for an agent that changes many fields at once; whoever sends more isn't listening. */
const MAX_PENDING = 256;

/** Takes a request, refuses it, or ignores it when it was delivered before. */
export function submit(context: ParameterSetContext, delivered: unknown): Step {
  const request = ownedRequest(delivered);
  if (!request) {
    const requestId = isPlainRecord(delivered) ? delivered.requestId : undefined;
    const name = typeof requestId === 'string' ? requestId : '';
    return refusal(name, 'INVALID_REQUEST', 'Invalid parameter request.');
  }
  const { requestId } = request;
  const { active, pending } = context;
  const held = [active, ...pending].find((queued) => queued?.request.requestId === requestId);
  if (held) {
    if (isEqual(held.request, request)) return {};
    const message = 'Request ID was reused with different content.';
    return refusal(requestId, 'REQUEST_ID_COLLISION', message);
  }
  const displaced = displacedBy(request, pending);
  const hasRoom = displaced !== undefined || pending.length < MAX_PENDING;
  if (context.closing || isUncertain(context) || !hasRoom) {
    return refusal(requestId, 'BUSY', 'A parameter command is already pending.');
  }
  if (!displaced) return { context: { pending: [...pending, { request, base: request.base }] } };
  // It waits in the place of the edit that it replaces, and begins where that one began.
  const heir: QueuedRequest = { request, base: displaced.base ?? request.base };
  return {
    context: { pending: pending.map((queued) => (queued === displaced ? heir : queued)) },
    reports: [cancelled(displaced.request.requestId)],
  };
}

/** A copy of a well-formed request, which its sender can't change any more. */
function ownedRequest(delivered: unknown): ParameterRequest | undefined {
  try {
    const copy: unknown = structuredClone(delivered);
    return validRequestShape(copy) ? copy : undefined;
  } catch {
    return undefined; // it holds a function or the like
  }
}

/** The waiting edit that nobody needs once this one has arrived. */
function displacedBy(
  { operation, base, pressure }: ParameterRequest,
  pending: readonly QueuedRequest[],
): QueuedRequest | undefined {
  if (!isValueEdit(operation)) return undefined;
  const held = pending.findLast(({ request }) => {
    const other = request.operation;
    // What changes a whole group has to find the edits before it, and none from after it.
    return (
      !isValueEdit(other) ||
      (other.group === operation.group && other.pointer === operation.pointer)
    );
  });
  if (!held || !isValueEdit(held.request.operation)) return undefined;
  const [editor, otherEditor] = [base?.editor, held.base?.editor];
  const isOthers = editor !== undefined && otherEditor !== undefined && editor !== otherEditor;
  const isReplaceable = pressure === 'final' || held.request.pressure === 'transient';
  return isReplaceable && !isOthers ? held : undefined;
}

/** Withdraws a request that still waits. One that is being worked on runs to its end. */
export function cancel({ active, pending }: ParameterSetContext, requestId: string): Step {
  const others = pending.filter(({ request }) => request.requestId !== requestId);
  if (others.length < pending.length) {
    return { context: { pending: others }, reports: [cancelled(requestId)] };
  }
  return active?.request.requestId === requestId ? {} : unknownRequest(requestId);
}

export function unknownRequest(requestId: string): Step {
  return refusal(requestId, 'UNKNOWN_REQUEST', 'No matching parameter operation is pending.');
}

function refusal(requestId: string, code: string, message: string): Step {
  const outcome = { status: 'rejected', requestId, code, message } as const;
  return { reports: [{ type: 'command-rejected', outcome }] };
}

/** Takes up the oldest request. */
export function dequeue({ pending: [active, ...pending] }: ParameterSetContext): Step {
  return { context: { active, pending, attempts: 0, outcome: undefined } };
}

/** Ends the wait of all requests, because none will be worked on any more. */
export function cancelWaiting({ pending }: ParameterSetContext): Step {
  const reports = pending.map(({ request: { requestId } }) => cancelled(requestId));
  return { context: { pending: [] }, reports };
}

/** Lets go of the request in hand. Nothing of it may be under way. */
export function cancelActive({ active }: ParameterSetContext): Step {
  return {
    context: { active: undefined },
    reports: active ? [cancelled(active.request.requestId)] : [],
  };
}

function cancelled(requestId: string): ParameterSetReport {
  return { type: 'cancelled', requestId };
}
