import { isSameSettlement } from './fold.ts';
import { emptyRunEntry, settlementOf, unresolvedInvocations, type ChatLedger } from './ledger.ts';
import { chatRunState, lifecycleCode, reopens, settlementCodes } from './legality.ts';
import {
  isSettlement,
  type ChatLogRow,
  type ChatLogRowOf,
  type TurnSettlementBody,
} from './rows.ts';

export interface GateOptions {
  /** Whether paid model calls are held back, too, while older ones aren't settled. */
  readonly invocations?: boolean;
}

/** Why a stamped row may not follow the ledger's rows, or nothing when it may. */
export function gateCode(
  ledger: ChatLedger,
  row: ChatLogRow,
  { invocations = false }: GateOptions = {},
): string | undefined {
  const run = ledger.runs.get(row.runId) ?? emptyRunEntry;
  if (isSettlement(row)) return settlementCode(ledger, row);
  switch (row.type) {
    case 'run.lifecycle': {
      const code = lifecycleCode(run, row.state);
      if (code !== 'ok') return code;
      const takesChat = row.state === 'admitted' || reopens(run, row.state);
      const state = chatRunState(ledger);
      const isLive = state !== 'none' && state !== 'terminal';
      return takesChat && isLive && ledger.currentRunId !== row.runId ? 'CHAT_RUN_LIVE' : undefined;
    }
    case 'turn.changed': {
      const isPlaced = run.turnId === row.turnId && row.attempt <= run.attempt;
      return isPlaced ? undefined : 'TURN_CHANGE_UNPLACED';
    }
    case 'interrupt.recorded': {
      const isRepeated =
        row.phase === 'resolved' && run.resolvedInterrupts.includes(row.interruptId);
      return isRepeated ? 'INTERRUPT_ALREADY_RESOLVED' : undefined;
    }
    case 'model.invocation-prepared':
      return invocations && row.purpose === 'generation' && isHeldBack(ledger, row.runId)
        ? 'INVOCATION_UNRESOLVED'
        : undefined;
    default:
      return undefined;
  }
}

/** Whether the row settles its attempt as it is settled already. Such a row is legal, and needn't be written. */
export function isRepeatSettlement(ledger: ChatLedger, row: ChatLogRow): boolean {
  if (!isSettlement(row)) return false;
  const known = settledBefore(ledger, row);
  return known !== undefined && isSameSettlement(known.event, row);
}

function settlementCode(
  ledger: ChatLedger,
  row: ChatLogRowOf<TurnSettlementBody['type']>,
): string | undefined {
  const known = settledBefore(ledger, row);
  if (known) return isSameSettlement(known.event, row) ? undefined : 'SETTLEMENT_CONFLICT';
  const run = ledger.runs.get(row.runId) ?? emptyRunEntry;
  const attempt = row.attempt ?? (run.attempt || 1);
  const isAhead = run.lifecycle === undefined || attempt > run.attempt;
  const state = isAhead ? 'unadmitted' : attempt < run.attempt ? 'settled' : run.appendState;
  const code = settlementCodes[state];
  return code === 'ok' ? undefined : code;
}

function settledBefore({ runs }: ChatLedger, { runId, attempt }: ChatLogRow) {
  const run = runs.get(runId);
  return run && settlementOf(run, attempt ?? (run.attempt || 1));
}

/** The first call of an attempt waits for all calls of the chat, each later one for those of its run. */
function isHeldBack(ledger: ChatLedger, runId: string): boolean {
  const attempt = ledger.runs.get(runId)?.attempt || 1;
  const hasCalled = [...ledger.invocations.values()].some(
    (call) => call.runId === runId && call.attempt === attempt,
  );
  return unresolvedInvocations(ledger).some(
    ([, call]) => !hasCalled || (call.runId === runId && call.purpose === 'generation'),
  );
}
