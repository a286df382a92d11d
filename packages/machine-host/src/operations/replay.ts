/*
 * Rebuilds a machine's operations from its journal and works out how to close those that a restart
 * interrupted. Events are applied strictly in log order, since a plan creates the operation that
 * later events change. An event that doesn't fit makes the whole replay throw, so no partial map
 * is handed out. Recovery writes nothing itself but returns the event to be recorded.
 */
import { MachineError } from '../machine-error.ts';
import type { MachineEventLog } from '../store/event-log.ts';
import type { MachineJournalEvent, ResultEvent } from '../store/journal-events.ts';
import { applyEvent, createOperation, type MachineOperation } from './operation.ts';

const PAGE = 128;

/** The operations that a machine's log tells of, by their ids. */
export async function replayJournal(
  machineId: string,
  log: Pick<MachineEventLog<MachineJournalEvent>, 'replay'>,
): Promise<Map<string, MachineOperation>> {
  const operations = new Map<string, MachineOperation>();
  for (let cursor = 0; ;) {
    const { records, nextCursor, endCursor } = await log.replay({ cursor, limit: PAGE });
    for (const { event } of records) takeEvent(operations, machineId, event);
    // An empty page ends the loop as well, so a cursor that doesn't advance can't keep it going
    // for ever.
    if (records.length === 0 || nextCursor >= endCursor) return operations;
    cursor = nextCursor;
  }
}

function takeEvent(
  operations: Map<string, MachineOperation>,
  machineId: string,
  event: MachineJournalEvent,
): void {
  const known = operations.get(event.operationId);
  if (event.type !== 'machine-operation-planned') {
    if (!known) throw new MachineError('NODE_MACHINE_OPERATION_ORPHAN');
    applyEvent(known, event);
    return;
  }
  // A second plan would wipe the state gathered so far, so it throws instead of replacing the
  // first.
  if (known) throw new MachineError('NODE_MACHINE_OPERATION_DUPLICATE');
  if (event.machineId !== machineId) {
    throw new MachineError('NODE_MACHINE_OPERATION_MACHINE_MISMATCH');
  }
  operations.set(event.operationId, createOperation(event));
}

/** What a restart makes of an operation that was under way; nothing when it needs nothing. */
export function recoveryOf(operation: MachineOperation, now: string): ResultEvent | undefined {
  const { planned, state } = operation;
  // Other states need no recovery event, including 'confirming'.
  if (state !== 'planned' && state !== 'sending') return undefined;
  const { operationId, machineId, kind } = planned;
  const receipt = { operationId, machineId, kind, observedAt: now };
  const result = {
    version: 1,
    type: 'machine-operation-result',
    operationId,
    source: 'recovery',
    observedAt: now,
  } as const;
  const rejected = (code: 'MACHINE_HOLD_ENDED' | 'MACHINE_UNAVAILABLE', message: string) => ({
    ...result,
    state: 'rejected' as const,
    receipt: { ...receipt, status: 'rejected' as const, code, message },
  });
  // Comes before the look at the state, so a hold is rejected whether it was 'planned' or
  // 'sending'.
  if (kind === 'hold') {
    return rejected(
      'MACHINE_HOLD_ENDED',
      'Qiv restarted while the control was held; the machine stops by itself within its bound.',
    );
  }
  // That it is being sent was on disk before the first byte left.
  if (state === 'planned') {
    return rejected('MACHINE_UNAVAILABLE', 'Qiv restarted before the command was sent.');
  }
  // Only 'sending' is left here. The command may have arrived, so claiming a rejection could be
  // untrue.
  return {
    ...result,
    state: 'confirming',
    receipt: {
      ...receipt,
      status: 'unknown',
      reason: 'Qiv restarted after the command may have been sent.',
    },
  };
}
