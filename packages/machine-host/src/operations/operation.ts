/*
 * Models one command to a machine as states that journal events move along. An operation begins as
 * planned; applyEvent takes it further as nextStates allows, and throws before it changes anything
 * when an event doesn't fit. A driver's reply becomes a receipt through operationReceipt, and a
 * result event brings that receipt into the operation. eventsOf goes the other way, from an
 * operation to events, and operationRecord gives the view for those who watch.
 */
import { cloneBoundedJson, type BoundedJsonLimits } from '@zorlen/core';
import {
  isMachineFailureCode,
  machineOperationReceiptSchema,
  type MachineOperationReceipt,
  type MachineOperationRecord,
  type MachineOperationState,
  type MachineReceipt,
  type MachineRefusal,
} from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';
import type { MachineJournalEvent, PlannedEvent, ResultEvent } from '../store/journal-events.ts';

/** Something that was sent to a machine, or is about to be. */
export interface MachineOperation {
  readonly planned: PlannedEvent;
  state: MachineOperationState;
  updatedAt: string;
  sentAt?: string;
  receipt?: MachineOperationReceipt;
  /** When its effect began to be waited for. */
  confirmingSince?: string;
}

/** Each state, and those that may follow it. */
const nextStates: Readonly<Record<MachineOperationState, readonly MachineOperationState[]>> = {
  planned: ['sending', 'rejected'],
  sending: ['accepted', 'rejected', 'confirming', 'attention'],
  confirming: ['accepted', 'rejected', 'attention'],
  attention: ['accepted', 'rejected'],
  accepted: [],
  rejected: [],
};

/**
 * True for accepted and rejected, which no state follows. An operation in attention isn't settled,
 * since a later result may still decide it.
 */
export const isSettled = ({ state }: Pick<MachineOperation, 'state'>) =>
  nextStates[state].length === 0;

export const canBecome = (
  { state }: Pick<MachineOperation, 'state'>,
  next: MachineOperationState,
) => nextStates[state].includes(next);

export function createOperation(planned: PlannedEvent): MachineOperation {
  return { planned, state: 'planned', updatedAt: planned.plannedAt };
}

/** The one place that changes an operation. */
export function applyEvent(
  operation: MachineOperation,
  event: Exclude<MachineJournalEvent, PlannedEvent>,
): void {
  if (event.type === 'machine-operation-sending') {
    // A second sending event fails here, as does one that comes after a result.
    if (operation.state !== 'planned') {
      throw new MachineError('NODE_MACHINE_OPERATION_INVALID_SENDING');
    }
    operation.state = 'sending';
    operation.sentAt = event.observedAt;
    operation.updatedAt = event.observedAt;
  } else {
    applyOperationResult(operation, event);
  }
}

function applyOperationResult(operation: MachineOperation, event: ResultEvent): void {
  const { planned } = operation;
  const { receipt, state, observedAt } = event;
  // A receipt of another operation, machine or kind must not settle this one, even if its state
  // would fit.
  const isItsReceipt =
    receipt.operationId === planned.operationId &&
    receipt.machineId === planned.machineId &&
    receipt.kind === planned.kind;
  if (!isItsReceipt || !canBecome(operation, state)) {
    throw new MachineError('NODE_MACHINE_OPERATION_INVALID_RESULT');
  }
  // Only fields of the operation itself are assigned, nothing inside them. The journal relies on
  // this when it tries an event on a shallow copy first.
  operation.state = state;
  operation.updatedAt = observedAt;
  operation.receipt = receipt;
  if (state === 'confirming') operation.confirmingSince ??= observedAt;
}

/** The events that give this operation as it is, for a log that begins anew. */
export function eventsOf(operation: MachineOperation): MachineJournalEvent[] {
  // Gives three events at most, as results on the way fold into the last one. An operation that
  // went from sending over confirming to accepted comes back as planned, sending and accepted,
  // which nextStates allows too.
  const { planned, state, sentAt, receipt, updatedAt } = operation;
  const { operationId } = planned;
  const about = { version: 1, operationId } as const;
  return [
    planned,
    ...(sentAt === undefined
      ? []
      : [{ ...about, type: 'machine-operation-sending', observedAt: sentAt } as const]),
    ...(receipt
      ? [
          {
            ...about,
            type: 'machine-operation-result',
            source: 'attempt',
            state,
            receipt,
            observedAt: updatedAt,
          } as const,
        ]
      : []),
  ];
}

/** Turns a driver's answer into a receipt of the operation. */
export function operationReceipt(
  { operationId, machineId, kind }: PlannedEvent,
  reply: MachineReceipt,
): MachineOperationReceipt {
  // The ids and the kind come from the plan, not from the driver, so the receipt fits its
  // operation when applyOperationResult compares them.
  const about = { operationId, machineId, kind, observedAt: reply.observedAt };
  switch (reply.status) {
    case 'rejected':
      return checked({ ...about, status: 'rejected', ...providerFailure(reply) });
    case 'unknown':
      return checked({ ...about, status: 'unknown', reason: reply.reason });
    case 'accepted': {
      // Only the id that belongs to the kind is kept: a start keeps its runId, and a transferId in
      // the same reply is dropped.
      const { activityId, transferId, runId } = reply;
      return checked({
        ...about,
        status: 'accepted',
        ...(kind === 'action' && activityId !== undefined && { activityId }),
        ...(kind === 'transfer' && transferId !== undefined && { transferId }),
        ...(kind === 'start' && runId !== undefined && { runId }),
      });
    }
  }
}

const receiptLimits: BoundedJsonLimits = {
  code: 'MACHINE_RECEIPT',
  maximumNodes: 64,
  maximumDepth: 4,
  maximumCharacters: 8192,
};

/**
 * The bounds come before the schema, which then reads the bounded copy and not the driver's own
 * object.
 */
const checked = (receipt: MachineOperationReceipt) =>
  machineOperationReceiptSchema.parse(cloneBoundedJson(receipt, receiptLimits));

const MAX_MESSAGE = 1024;

/** A code that nobody here knows is told as part of the message. */
export function providerFailure({
  code,
  message: told,
}: {
  readonly code: string;
  readonly message: string;
}): MachineRefusal {
  // The type promises a string, but the value comes from a driver and is checked at run time. A
  // message that is too long is replaced as a whole, not cut: one of 1025 characters becomes the
  // general sentence.
  const isSound =
    typeof told === 'string' && told !== '' && told.length <= MAX_MESSAGE && told.isWellFormed();
  const message = isSound ? told : 'The machine refused.';
  if (isMachineFailureCode(code)) return { code, message };
  // The code is cut to 64 characters, then the whole to 1024. A message of 1000 characters with
  // such a code makes 1067, so the last 43 are lost. A cut can split a surrogate pair, which
  // toWellFormed mends.
  return {
    code: 'MACHINE_ACTION_PROVIDER_REJECTED',
    message: `${message} (${String(code).slice(0, 64)})`.slice(0, MAX_MESSAGE).toWellFormed(),
  };
}

/** An operation as those who watch its machine see it. */
export function operationRecord(operation: MachineOperation): MachineOperationRecord {
  const { planned, state, updatedAt, receipt, confirmingSince } = operation;
  const { operationId, machineId, kind, inputDigest } = planned;
  const { requestedBy, approvedBy, attended, action } = planned;
  // The id is known only once the machine has accepted, so it is taken from the receipt and added
  // to the planned action.
  const activityId = receipt?.status === 'accepted' ? receipt.activityId : undefined;
  return {
    operationId,
    machineId,
    kind,
    inputDigest,
    state,
    updatedAt,
    ...(receipt && { receipt }),
    ...(confirmingSince !== undefined && { confirmingSince }),
    requestedBy,
    ...(approvedBy && { approvedBy }),
    ...(attended && { attended }),
    ...(action && { action: { ...action, ...(activityId !== undefined && { activityId }) } }),
  };
}
