/*
 * Turns log rows into the ledger that tells how a chat and its runs stand. A fold copies the given
 * ledger, then takes rows in log order: each is classified, dropped if its leader's sequence was
 * already passed, placed in its term, and applied to its run. Rows that break the order or
 * contradict earlier ones are noted as anomalies instead of throwing, so folding goes on. Logical
 * and physical steps share this path and differ in what the cursor counts.
 */
import { canonicalJson } from '@zorlen/core';
import { classifyLogRow, type ClassifiedRow } from './classify.ts';
import {
  emptyRunEntry,
  keyOf,
  settlementOf,
  type ChatLedger,
  type LogAnomaly,
  type RunEntry,
} from './ledger.ts';
import { endsRun, hasEnded, reopens } from './legality.ts';
import type { ProviderMessage } from './messages.ts';
import { admissionOf } from './project-row.ts';
import { resolutionOf } from './resolution.ts';
import {
  isHistoryType,
  isSettlement,
  type ChatLogRow,
  type ChatLogRowOf,
  type OpaqueRow,
  type RowKey,
  type TurnSettlementBody,
} from './rows.ts';
import { isAbandonedTurn, isInterruptRecovery, outsideAgentMarkOf } from './whose-words.ts';

/**
 * Folds rows as the host decides by them: the cursor counts the rows that were new and readable. For those who have all
 * rows at once; the host itself takes one after the other, with `createFold`.
 */
export function foldChatLedger(ledger: ChatLedger, rows: readonly unknown[]): ChatLedger {
  const fold = createFold(ledger);
  for (const row of rows) fold.step(row);
  return fold.draft;
}

/** Folds rows as a log delivers them: the cursor counts each of them, so that it is the log's own. */
export function foldPhysicalChatLedger(ledger: ChatLedger, rows: readonly unknown[]): ChatLedger {
  const fold = createFold(ledger);
  for (const row of rows) fold.stepPhysical(classifyLogRow(row));
  return fold.draft;
}

export interface LedgerFold {
  /** The ledger as folded until now. It changes with each step. */
  readonly draft: ChatLedger;
  step(value: unknown): boolean;
  /** False when the row repeats one that is folded already. */
  stepClassified(row: ClassifiedRow): boolean;
  /** Whether the row was new and readable. */
  stepPhysical(row: ClassifiedRow): boolean;
}

type Draft = { -readonly [Field in keyof ChatLedger]: ChatLedger[Field] };
type RunDraft = { -readonly [Field in keyof RunEntry]: RunEntry[Field] };

/** Folds onto a copy. Runs that no row touches stay shared with the ledger that was given. */
export function createFold(ledger: ChatLedger): LedgerFold {
  // The maps and the anomaly list are copied because steps change them in place. The draft holds
  // these same copies, so a change shows in it at once.
  const terms = new Map(ledger.terms);
  const runs = new Map(ledger.runs);
  const applied = new Map(ledger.applied);
  const invocations = new Map(ledger.invocations);
  const anomalies = [...ledger.anomalies];
  const draft: Draft = { ...ledger, terms, runs, applied, invocations, anomalies };
  // Runs this fold has copied already. The copy is shallow: lists and maps inside a run still
  // belong to the given ledger, so they must be replaced, never changed in place.
  const copied = new Map<string, RunDraft>();

  const note = (kind: LogAnomaly['kind'], row?: RowKey) =>
    anomalies.push({ kind, ...(row && { row: keyOf(row) }) });

  const runOf = (runId: string): RunDraft =>
    copied.getOrInsertComputed(runId, () => {
      const run = { ...(runs.get(runId) ?? emptyRunEntry) };
      runs.set(runId, run);
      return run;
    });

  // Advances the leader's term and the cursor. A row out of order is noted but still counts.
  const place = (row: ChatLogRow | OpaqueRow): void => {
    const { leaderEpoch, epoch, sequence } = row;
    const term = terms.get(leaderEpoch);
    // A known term goes on if its leader is still the latest, the sequence is the next and the
    // epoch unchanged. A new term starts at sequence 0 with a higher epoch: after 3, epoch 4 is in
    // order and another 3 is not. A term without an epoch fits only while none has been seen.
    const isInOrder = term
      ? leaderEpoch === draft.semanticLeaderEpoch &&
        sequence === term.lastSequence + 1 &&
        (epoch ?? 0) === (term.epoch ?? 0)
      : sequence === 0 && (epoch === undefined ? draft.maxEpoch === 0 : epoch > draft.maxEpoch);
    if (!isInOrder) note('order', row);
    const opened = term ?? (epoch === undefined ? {} : { epoch });
    terms.set(leaderEpoch, { ...opened, lastSequence: sequence });
    draft.semanticLeaderEpoch = leaderEpoch;
    draft.maxEpoch = Math.max(draft.maxEpoch, epoch ?? 0);
    draft.position = {
      ...draft.position,
      cursor: draft.position.cursor + 1,
      last: keyOf(row),
    };
  };

  const foldLifecycle = (row: ChatLogRowOf<'run.lifecycle'>): void => {
    draft.currentRunId = row.runId;
    const run = runOf(row.runId);
    if (row.state === 'admitted') {
      // A second admission is noted and changes nothing in the run, so its attempt isn't set back
      // to 1.
      if (run.lifecycle !== undefined) return void note('order', row);
      const admission = admissionOf(row);
      run.attempt = 1;
      run.lifecycle = 'admitted';
      // A settlement may have been folded before the admission; it then takes effect here.
      run.appendState = settlementOf(run, 1) ? 'settled' : 'open';
      if (admission) {
        run.kind ??= admission.kind;
        run.turnId ??= admission.turnId;
      }
      return;
    }
    // A run first seen without its admission is noted, and takes its attempt from the row, or 1.
    if (run.lifecycle === undefined) {
      note('order', row);
      run.attempt = row.attempt ?? 1;
    } else if (reopens(run, row.state)) {
      run.attempt += 1;
    } else if (row.attempt !== undefined && row.attempt !== run.attempt) {
      note('order', row);
    }
    // Set after `reopens` has seen the former state, and before `hasEnded` is given the run with
    // the new one.
    run.lifecycle = row.state;
    delete run.failure;
    if ((row.state === 'failed' || row.state === 'cancelled') && row.detail) {
      run.failure = row.detail;
    }
    if (row.state === 'running' && row.placement && run.attempt === 1) {
      run.placement ??= row.placement;
    }
    // Settled outweighs terminal: an attempt that has its settlement stays settled when the run
    // ends.
    const ended = hasEnded(run) ? 'terminal' : 'open';
    run.appendState = settlementOf(run, run.attempt) ? 'settled' : ended;
    if (endsRun(row.state)) {
      draft.lastTerminal = {
        runId: row.runId,
        outcome: row.state,
        ...(run.failure && { failure: run.failure }),
        row: keyOf(row),
      };
    }
  };

  const foldSettlement = (row: SettlementRow): void => {
    const run = runOf(row.runId);
    const attempt = row.attempt ?? run.attempt;
    const known = settlementOf(run, attempt);
    // The first settlement of an attempt stands. The same one again is passed over, a different
    // one is noted as a conflict.
    if (known) {
      if (!isSameSettlement(known.event, row)) note('conflict', row);
      return;
    }
    run.settlements = [...run.settlements, { attempt, row: keyOf(row), event: row }];
    // A settlement of an earlier attempt is recorded, but leaves the current attempt's state
    // alone.
    if (run.lifecycle !== undefined && attempt === run.attempt) run.appendState = 'settled';
  };

  /** What the messages of a run tell of it. */
  const foldMessage = (runId: string, message: ProviderMessage): void => {
    if (message.role === 'assistant') {
      // An answer names the model call it came from. That call counts as shown, and is no longer
      // the run's open one.
      const attemptId = message.metadata?.qivInternal?.['attemptId'];
      const invocation = typeof attemptId === 'string' && invocations.get(attemptId);
      if (!invocation) return;
      invocations.set(attemptId, { ...invocation, shown: true });
      const run = runOf(runId);
      if (run.openInvocation === attemptId) delete run.openInvocation;
    }
    if (message.role !== 'user') return;
    const mark = outsideAgentMarkOf(message);
    if (mark) {
      const run = runOf(runId);
      run.kind = 'external';
      run.committed = true;
      const prompted: unknown = mark.acpPromptedRequestId;
      // The colon keeps runs apart: `run-10:4` doesn't count for `run-1`. Once true, it stays
      // true.
      run.externalPrompted ||= typeof prompted === 'string' && prompted.startsWith(`${runId}:`);
    } else if (isAbandonedTurn(message)) {
      runOf(runId).committed = true;
    }
    // The first user message names the turn, unless an admission did or the message is an
    // interrupt recovery.
    if (!isInterruptRecovery(message)) runOf(runId).turnId ??= message.id;
  };

  const foldInterrupt = (row: ChatLogRowOf<'interrupt.recorded'>): void => {
    const run = runOf(row.runId);
    const pending = new Map(run.pendingInterrupts);
    run.pendingInterrupts = pending;
    if (row.phase === 'requested') {
      pending.set(row.interruptId, row.payload);
      // Agents number their questions anew in each attempt, and each must be answerable.
      run.resolvedInterrupts = run.resolvedInterrupts.filter((id) => id !== row.interruptId);
      return;
    }
    pending.delete(row.interruptId);
    run.resolvedInterrupts = [...run.resolvedInterrupts, row.interruptId];
    const resolution = resolutionOf(row.interruptId, row.payload);
    if (resolution) run.lastResolution = resolution;
  };

  const foldKnown = (row: ChatLogRow): void => {
    if (isSettlement(row)) return foldSettlement(row);
    if ('details' in row && row.details) {
      const run = runOf(row.runId);
      const { lane, tier, summary = 'generated' } = row.details;
      // Clearing tool results counts as `cleared` whatever the summary says. Other tiers tell
      // their summary, or `generated` without one.
      const outcome = tier === 'tool_result_clearing' ? 'cleared' : summary;
      run.compactions = [...run.compactions, { lane, tier, outcome }];
    }
    switch (row.type) {
      case 'run.lifecycle':
        return foldLifecycle(row);
      case 'message.appended':
        return foldMessage(row.runId, row.message);
      case 'message.envelope-replaced':
        return foldMessage(row.runId, row.replacement);
      case 'turn.history-projection-committed':
        foldMessage(row.runId, row.message);
        runOf(row.runId).committed = true;
        return;
      case 'interrupt.recorded':
        return foldInterrupt(row);
      case 'model.invocation-prepared': {
        const { attemptId, purpose, runId } = row;
        const run = runOf(runId);
        // A call prepared before any lifecycle row counts for attempt 1.
        const attempt = run.attempt || 1;
        invocations.set(attemptId, { runId, purpose, attempt, prepared: row });
        run.openInvocation = attemptId;
        return;
      }
      case 'model.invocation-bound':
      case 'model.invocation-settled': {
        // Binding and settling add to a prepared call. Without one there is nothing to add to, and
        // the row has no further effect.
        const invocation = invocations.get(row.attemptId);
        if (!invocation) return;
        const told =
          row.type === 'model.invocation-settled'
            ? { settlement: row }
            : { operationId: row.operationId };
        invocations.set(row.attemptId, { ...invocation, ...told });
      }
    }
  };

  const stepClassified = (classified: ClassifiedRow): boolean => {
    if (classified.kind === 'quarantined') {
      note('quarantined');
      draft.historyIntact = false;
      return true;
    }
    const { kind, row } = classified;
    const { leaderEpoch, sequence, commandId, runId } = row;
    // Repeats are told by sequence alone. After a gap from 4 to 6, a late 5 counts as a repeat and
    // is dropped.
    if (sequence <= (terms.get(leaderEpoch)?.lastSequence ?? -1)) return false;
    const { cursor } = draft.position;
    place(row);
    if (kind === 'opaque') {
      runOf(runId).opaque = true;
      note('opaque', row);
      // An unreadable row of a history type means that the messages can't be fully known from this
      // log.
      if (isHistoryType(row.type)) {
        draft.historyIntact = false;
        draft.newerHistory = true;
      }
    } else {
      foldKnown(row);
    }
    // The first row of a command fixes its place, with the cursor from before that row. The
    // attempt is read after folding, so an admission already gives 1.
    if (commandId !== undefined && !applied.has(commandId)) {
      const attempt = runs.get(runId)?.attempt;
      applied.set(commandId, { cursor, runId, ...(attempt && { attempt }) });
    }
    return true;
  };

  return {
    draft,
    step: (value) => stepClassified(classifyLogRow(value)),
    stepClassified,
    stepPhysical(classified) {
      const before = draft.position;
      const isNew = stepClassified(classified);
      const last = classified.kind === 'quarantined' ? before.last : keyOf(classified.row);
      // Counts from the position before the step, so repeats and quarantined rows move the cursor
      // by one too, and a new row isn't counted twice.
      draft.position = { ...before, cursor: before.cursor + 1, ...(last && { last }) };
      return isNew && classified.kind !== 'quarantined';
    },
  };
}

/** Whether two settlements of an attempt tell the same, whenever they were written. */
export function isSameSettlement(first: SettlementRow, second: SettlementRow): boolean {
  return canonicalJson({ ...first, ...noEnvelope }) === canonicalJson({ ...second, ...noEnvelope });
}

type SettlementRow = ChatLogRowOf<TurnSettlementBody['type']>;

/**
 * Spread over both rows, this blanks what may differ between two writings of one settlement. The
 * run's id still counts.
 */
const noEnvelope = {
  version: undefined,
  leaderEpoch: undefined,
  epoch: undefined,
  sequence: undefined,
  recordedAt: undefined,
  commandId: undefined,
  attempt: undefined,
};
