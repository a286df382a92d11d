// What may follow what in the life of a run. The fold, the stamping, the gate and the run machine go by these rules.

import { emptyRunEntry, currentRunOf, type ChatLedger, type RunEntry } from './ledger.ts';
import type { RunState } from './rows.ts';

export type LifecycleCondition =
  | 'unadmitted'
  | 'open'
  /** The attempt has ended, and its files aren't settled. Without placement they never are. */
  | 'ended'
  | 'settled-open'
  | 'settled'
  | 'paused-reopenable'
  | 'reopenable';

export function lifecycleCondition(entry: RunEntry = emptyRunEntry): LifecycleCondition {
  if (entry.lifecycle === undefined) return 'unadmitted';
  const isEnded = hasEnded(entry);
  if (entry.appendState !== 'settled') return isEnded ? 'ended' : 'open';
  if (!isEnded) return 'settled-open';
  if (!mayReopen(entry.lifecycle)) return 'settled';
  return entry.lifecycle === 'paused' ? 'paused-reopenable' : 'reopenable';
}

/** Qiv's own agent stops to wait for the person. An outside agent goes on running meanwhile. */
function endsAttempt(state: RunState, kind: RunEntry['kind']): boolean {
  return endsRun(state) || (state === 'paused' && kind !== 'external');
}

export function endsRun(state: RunState): boolean {
  return state === 'completed' || state === 'failed' || state === 'cancelled';
}

/** Whether the current attempt has ended. */
export function hasEnded({ lifecycle, kind }: RunEntry): boolean {
  return lifecycle !== undefined && endsAttempt(lifecycle, kind);
}

/** Whether a lifecycle row begins the next attempt of the run. */
export function reopens(entry: RunEntry, state: RunState): boolean {
  return state === 'running' && hasEnded(entry);
}

/** Whether the run can be taken up again: it was stopped, failed or waits, and its work isn't done. */
export function canResume(entry: RunEntry): boolean {
  return entry.lifecycle !== undefined && hasEnded(entry) && mayReopen(entry.lifecycle);
}

function mayReopen(state: RunState): boolean {
  return state !== 'completed';
}

/** "none" without a run, "terminal" once its attempt has ended, else what it does. */
export function chatRunState(ledger: ChatLedger): 'none' | 'terminal' | RunState {
  const run = currentRunOf(ledger);
  if (run?.lifecycle === undefined) return 'none';
  return hasEnded(run) ? 'terminal' : run.lifecycle;
}

const whileOpen = {
  running: 'ok',
  paused: 'ok',
  completed: 'ok',
  failed: 'ok',
  cancelled: 'ok',
} as const;
const taken = { admitted: 'RUN_ID_TAKEN' } as const;

/** "ok", or why the state can't follow. What isn't listed is refused with "RUN_ENDED". */
const lifecycleTable: Readonly<
  Record<LifecycleCondition, Readonly<Partial<Record<RunState, string>>>>
> = {
  unadmitted: {
    admitted: 'ok',
    running: 'NO_RUN_ADMITTED',
    paused: 'NO_RUN_ADMITTED',
    completed: 'NO_RUN_ADMITTED',
    failed: 'NO_RUN_ADMITTED',
    cancelled: 'NO_RUN_ADMITTED',
  },
  open: { ...taken, ...whileOpen },
  ended: { ...taken, running: 'ok', cancelled: 'ok', failed: 'ok' },
  'settled-open': { ...taken, ...whileOpen, running: 'RUN_SETTLED' },
  'paused-reopenable': { ...taken, running: 'ok', cancelled: 'ok', failed: 'ok' },
  reopenable: { ...taken, running: 'ok' },
  settled: { ...taken },
};

export function lifecycleCode(entry: RunEntry | undefined, state: RunState): string {
  return lifecycleTable[lifecycleCondition(entry)][state] ?? 'RUN_ENDED';
}

/** What a settlement of files may follow. That of an older attempt can come late, also to a settled run. */
export const settlementCodes: Readonly<Record<'unadmitted' | RunEntry['appendState'], string>> = {
  unadmitted: 'NO_RUN_ADMITTED',
  open: 'TURN_NOT_ENDED',
  terminal: 'ok',
  settled: 'ok',
};
