// The summary of a chat from which every decision about its runs is taken. It is folded from the rows alone.

import type {
  ApprovalOutcome,
  ChatLogRowOf,
  FailureDetail,
  InterruptRequest,
  RowBodyOf,
  RowKey,
  RunState,
  TurnSettlementBody,
} from './rows.ts';
import type { RecordedPlacement } from '@zorlen/types';

export interface ChatLedger {
  /** The terms by their leader epochs. */
  readonly terms: ReadonlyMap<string, LeaderTerm>;
  /** The term of the last row. */
  readonly semanticLeaderEpoch: string | undefined;
  /** The highest epoch of a row. One without an epoch counts as 0. */
  readonly maxEpoch: number;
  readonly position: {
    /** How many rows were folded. */
    readonly cursor: number;
    readonly last?: RowKey;
    /** Names the source that a reader folds from. */
    readonly sourceGeneration?: string;
  };
  readonly runs: ReadonlyMap<string, RunEntry>;
  /** The run of the last lifecycle row. */
  readonly currentRunId: string | undefined;
  readonly lastTerminal: LastTerminal | undefined;
  /** The commands whose rows are durable. */
  readonly applied: ReadonlyMap<string, AppliedCommand>;
  /** The paid model calls, by attempt id. */
  readonly invocations: ReadonlyMap<string, InvocationEntry>;
  readonly anomalies: readonly LogAnomaly[];
  /** False once a row could not be applied to the history. */
  readonly historyIntact: boolean;
  /** A newer version wrote part of the history. */
  readonly newerHistory: boolean;
}

export interface LeaderTerm {
  readonly epoch?: number;
  readonly lastSequence: number;
}

export interface RunEntry {
  readonly lifecycle?: RunState;
  /** The number of the attempt, from 1; 0 until the run is admitted. */
  readonly attempt: number;
  /** "terminal" once the current attempt has ended, "settled" once its files have too. */
  readonly appendState: 'open' | 'terminal' | 'settled';
  /** How the files of its attempts ended: at most one settlement for each. */
  readonly settlements: readonly Settlement[];
  readonly pendingInterrupts: ReadonlyMap<string, InterruptRequest>;
  readonly resolvedInterrupts: readonly string[];
  readonly lastResolution?: InterruptAnswer;
  readonly failure?: FailureDetail;
  /** Where the first attempt was placed. */
  readonly placement?: RecordedPlacement;
  readonly turnId?: string;
  readonly kind?: 'qiv' | 'external';
  /** The person's message has joined the history. */
  readonly committed: boolean;
  /** The outside agent was prompted under this run. */
  readonly externalPrompted: boolean;
  /** A newer version wrote rows of the run. */
  readonly opaque: boolean;
  readonly compactions: readonly CompactionEntry[];
  /** The paid model call whose answer isn't in the chat yet. */
  readonly openInvocation?: string;
}

export interface Settlement {
  readonly attempt: number;
  readonly row: RowKey;
  readonly event: ChatLogRowOf<TurnSettlementBody['type']>;
}

export interface InterruptAnswer {
  readonly interruptId: string;
  readonly outcome: ApprovalOutcome;
  readonly optionId?: string;
  readonly payload?: unknown;
}

export interface CompactionEntry {
  readonly lane: string;
  readonly tier: string;
  readonly outcome: string;
}

export interface LastTerminal {
  readonly runId: string;
  readonly outcome: RunState;
  readonly failure?: FailureDetail;
  readonly row: RowKey;
}

export interface AppliedCommand {
  /** The ledger's cursor before the first row of the command. */
  readonly cursor: number;
  readonly runId: string;
  readonly attempt?: number;
}

export interface InvocationEntry {
  readonly runId: string;
  readonly purpose: string;
  readonly attempt?: number;
  /** Whether its answer is in the chat. */
  readonly shown?: boolean;
  readonly prepared: RowBodyOf<'model.invocation-prepared'>;
  readonly operationId?: string;
  readonly settlement?: RowBodyOf<'model.invocation-settled'>;
}

export interface LogAnomaly {
  readonly kind: 'order' | 'conflict' | 'opaque' | 'quarantined' | 'history';
  readonly row?: RowKey;
  readonly message?: string;
}

export const emptyChatLedger: ChatLedger = {
  terms: new Map(),
  semanticLeaderEpoch: undefined,
  maxEpoch: 0,
  position: { cursor: 0 },
  runs: new Map(),
  currentRunId: undefined,
  lastTerminal: undefined,
  applied: new Map(),
  invocations: new Map(),
  anomalies: [],
  historyIntact: true,
  newerHistory: false,
};

/** A run that no row has told of. */
export const emptyRunEntry: RunEntry = {
  attempt: 0,
  appendState: 'open',
  settlements: [],
  pendingInterrupts: new Map(),
  resolvedInterrupts: [],
  committed: false,
  externalPrompted: false,
  opaque: false,
  compactions: [],
};

export function currentRunOf(ledger: ChatLedger): RunEntry | undefined {
  return ledger.currentRunId === undefined ? undefined : ledger.runs.get(ledger.currentRunId);
}

export function keyOf({ leaderEpoch, sequence }: RowKey): RowKey {
  return { leaderEpoch, sequence };
}

/** The calls that may still cost something: prepared, and not settled. */
export function unresolvedInvocations(ledger: ChatLedger): [string, InvocationEntry][] {
  return [...ledger.invocations].filter(([, { settlement }]) => !settlement);
}

export function settlementOf(entry: RunEntry, attempt: number): Settlement | undefined {
  return entry.settlements.find((settlement) => settlement.attempt === attempt);
}
