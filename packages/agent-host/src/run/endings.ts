// The rows with which attempts end.

import type { TurnSettlementRow } from '@zorlen/types';
import { currentRunOf, emptyRunEntry, type ChatLedger, type RunEntry } from '../contract/ledger.ts';
import type { FailureDetail, RowBody } from '../contract/rows.ts';
import { nameOfAttempt, type RunContext, type RunEnding, type RunSlot } from './context.ts';
import type { RunRow } from './events.ts';

/** Leaves no question of the run open. */
export function cancelInterrupts(run: RunEntry, code?: string): RowBody[] {
  // Each open question yields one resolved row, so a run with none yields an empty list that
  // callers can spread as it is. The payload has a code only when one is given: two questions and
  // RUN_ABANDONED make two cancelled rows with that code.
  return Array.from(run.pendingInterrupts, ([interruptId, { prompt = '' }]) => ({
    type: 'interrupt.recorded',
    interruptId,
    phase: 'resolved',
    reason: prompt,
    payload: { outcome: 'cancelled', ...(code !== undefined && { code }) },
  }));
}

/** Ends the current run of a chat whose host is gone. */
export function orphanRows(ledger: ChatLedger): RunRow[] {
  const runId = ledger.currentRunId;
  const run = currentRunOf(ledger);
  if (runId === undefined || !run) return [];
  // A question may still be open although the lifecycle doesn't say paused, so either sign counts.
  const isAsking = run.lifecycle === 'paused' || run.pendingInterrupts.size > 0;
  // Only an external run that is asking has its questions cancelled, and these rows must come
  // before the failure. Any other run gets a single failed row. There a first attempt that isn't
  // running counts as not executed, while attempt 2 counts as executed in any state.
  const bodies: RowBody[] =
    run.kind === 'external' && isAsking
      ? [...cancelInterrupts(run, 'RUN_ABANDONED'), failed(whileAsking, true)]
      : [failed(whileWorking, run.lifecycle === 'running' || run.attempt > 1)];
  return bodies.map((body) => ({ runId, body }));
}

/**
 * Shares its code with whileWorking, so a reader tells the two apart by the cause in the details.
 */
const whileAsking: FailureDetail = {
  code: 'RUN_ABANDONED',
  message:
    'Qiv closed while the agent waited for your approval. Resume the turn and the agent asks again.',
  details: { cause: 'awaiting-approval' },
};
const whileWorking: FailureDetail = {
  code: 'RUN_ABANDONED',
  message: 'The host executing this run is gone. Resume the turn to continue it.',
};
const whenClosed: FailureDetail = {
  code: 'HOST_CLOSED',
  message: 'Qiv closed while the agent worked. Resume the turn to continue it.',
};

/**
 * The executed flag says whether the attempt got as far as doing work. At an ordinary ending it is
 * the slot's started flag, which launch sets.
 */
function failed(detail: FailureDetail, executed: boolean): RowBody {
  return { type: 'run.lifecycle', state: 'failed', detail, executed };
}

/** The person stops a run. Only a turn that has joined the history can go on from where it was. */
export function cancelledByPerson(run: RunEntry, executed?: boolean): RowBody {
  const message = 'You stopped this turn. Resume to continue it.';
  return {
    type: 'run.lifecycle',
    state: 'cancelled',
    ...(run.committed && { detail: { code: 'USER_STOPPED', message } }),
    ...(executed !== undefined && { executed }),
  };
}

/** What is written when the slot's attempt is over. */
export function endingRows({ ledger }: RunContext, { key, ending, started }: RunSlot): RunRow[] {
  // The ledger may not know the run yet, and the empty entry lets the rows be built all the same.
  const run = ledger.runs.get(key.runId) ?? emptyRunEntry;
  // The slot must have its ending by now, or this throws.
  const { commandId, settlement, interrupt } = ending!;
  // Old questions are closed before a new one is asked. A pause takes the place of a last state,
  // and the settlement comes last. One open question, a failure and a settlement make three rows
  // in that order.
  const bodies = [
    ...cancelInterrupts(run),
    ...(interrupt ? pauseFor(interrupt) : [lastState(run, ending!, started)]),
    ...(settlement ? [settlement] : []),
  ];
  return bodies.map((body) => ({
    runId: key.runId,
    body,
    ...(commandId !== undefined && { commandId }),
  }));
}

/**
 * The order of the checks decides. A cancel wins even over a completed outcome, and a completed
 * outcome wins over a close. Reason close with outcome aborted therefore fails with HOST_CLOSED
 * and isn't written as cancelled.
 */
function lastState(run: RunEntry, ending: RunEnding, executed: boolean): RowBody {
  const { reason, outcome, failure, stopReason } = ending;
  const stopped = stopReason === undefined ? {} : { stopReason };
  if (reason === 'cancel') return { ...cancelledByPerson(run, executed), ...stopped } as RowBody;
  if (outcome === 'completed') return { type: 'run.lifecycle', state: 'completed', ...stopped };
  if (reason === 'close') return { ...failed(whenClosed, executed), ...stopped } as RowBody;
  if (outcome === 'aborted') {
    return { type: 'run.lifecycle', state: 'cancelled', executed, ...stopped };
  }
  // The failure is spread last, so its own code and message replace these defaults, which stay
  // when there is no failure.
  const detail = {
    code: 'AGENT_FAILED',
    message: 'The agent stopped without a reason.',
    ...failure,
  };
  return { ...failed(detail, executed), ...stopped } as RowBody;
}

/**
 * The prompt is written twice, as the reason of the row and inside the request. The question goes
 * before the paused state, so that a paused run has something to answer.
 */
function pauseFor({ interruptId, kind, prompt, payload }: NonNullable<RunEnding['interrupt']>) {
  const request = { kind, prompt, ...(payload !== undefined && { context: payload }) };
  return [
    asks(interruptId, prompt, request),
    { type: 'run.lifecycle', state: 'paused' } satisfies RowBody,
  ];
}

export function asks(
  interruptId: string,
  reason: string,
  payload: { readonly kind: string; readonly [key: string]: unknown },
): RowBody {
  return { type: 'interrupt.recorded', interruptId, phase: 'requested', reason, payload };
}

/** The attempt whose files the port has yet to save or drop, when there is one. */
export function unsettled(context: RunContext): RunContext['settle'] {
  const { ledger, chatId, held, placement, published } = context;
  if (!placement) return undefined;
  // A row that was already published for the attempt is taken along, so its settlement needn't be
  // awaited anew.
  const settling = (key: (typeof held)[number], cut: boolean) => ({
    key,
    cut,
    answered: false,
    row: published.get(nameOfAttempt(key)),
  });
  const runId = ledger.currentRunId;
  const run = currentRunOf(ledger);
  // The current run goes first, but only if its state is terminal and a command was applied for
  // it. A first attempt without a placement isn't cut; attempt 2, or one with a placement, is.
  if (runId !== undefined && run?.appendState === 'terminal' && hasCommands(ledger, runId)) {
    const { attempt, turnId = runId } = run;
    return settling({ chatId, turnId, runId, attempt }, attempt > 1 || !!run.placement);
  }
  // Next comes the first held attempt that the ledger knows and has no settlement for. Held runs
  // missing from the ledger are passed over. A held attempt of 0 takes the number of the run: with
  // the run at 3, attempt 3 is returned as cut.
  for (const key of held) {
    const holder = ledger.runs.get(key.runId);
    if (!holder || isSettled(holder, key.attempt)) continue;
    return settling({ ...key, attempt: key.attempt || holder.attempt }, true);
  }
  return undefined;
}

/** An attempt of 0 stands for whichever is current. */
export function isSettled({ settlements }: RunEntry, attempt: number): boolean {
  // With a settlement for attempt 1 alone, 0 and 1 are settled and 2 isn't. Without settlements
  // nothing is, not even 0.
  return settlements.some((settlement) => attempt === 0 || settlement.attempt === attempt);
}

function hasCommands({ applied }: ChatLedger, runId: string): boolean {
  return applied.values().some((command) => command.runId === runId);
}

/** The port's row as it goes into the log, where the run stands in the envelope. */
export function settlementBody(row: TurnSettlementRow): RowBody {
  const { runId: _, ...body } = row;
  return body as RowBody;
}
