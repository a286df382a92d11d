// The rows of a chat's log. Everything that is known of a chat is folded from them, in order.
//
// A body tells what happened. `stampRows` adds the envelope: when it was written, under which leader, for which run.

import type { JsonObject } from '@zorlen/core';
import type { RecordedPlacement, TurnSettlementRow } from '@zorlen/types';
import type { ProviderMessage, UserMessage } from './messages.ts';
import type { BillingMode, ModelSelection, RunConfiguration } from './run-configuration.ts';

export interface RowEnvelope {
  readonly version: 1;
  /** Names the time for which one host led the chat. */
  readonly leaderEpoch: string;
  /** The ordinal of that time. */
  readonly epoch?: number;
  /** Counts the rows of that time from 0. */
  readonly sequence: number;
  /** ISO 8601, UTC, with milliseconds. */
  readonly recordedAt: string;
  readonly runId: string;
  /** The command that caused the row. Once such a row is durable, so is the command. */
  readonly commandId?: string;
  /** On lifecycle and settlement rows: the attempt of the run, from 1. */
  readonly attempt?: number;
}

/** Names one row of a chat. */
export type RowKey = Pick<RowEnvelope, 'leaderEpoch' | 'sequence'>;

export type RowBody =
  | LifecycleBody
  | HistoryBody
  | InterruptBody
  | TurnSettlementBody
  | InvocationBody
  | { readonly type: 'approval.spent'; readonly interruptId: string; readonly phase: string }
  | {
      readonly type: 'turn.changed';
      readonly turnId: string;
      readonly chatId: string;
      readonly attempt: number;
      readonly checkoutId: string;
    };

export type RowType = RowBody['type'];
export type RowBodyOf<Type extends RowType> = Extract<RowBody, { readonly type: Type }>;
export type ChatLogRow = RowBody & RowEnvelope;
export type ChatLogRowOf<Type extends RowType> = RowBodyOf<Type> & RowEnvelope;

/** A row of a newer version: its envelope can be read and its body can't. It is kept as it is. */
export type OpaqueRow = RowEnvelope & { readonly type: string; readonly [key: string]: unknown };

/** What a run is doing. "completed", "failed" and "cancelled" end it; "paused" waits for the person. */
export type RunState = LifecycleBody['state'];

interface Lifecycle {
  readonly type: 'run.lifecycle';
}

export type LifecycleBody =
  | (Lifecycle & {
      readonly state: 'admitted';
      readonly admission: Admission;
      readonly configuration?: RunConfiguration;
      readonly billingMode?: BillingMode;
      readonly storageDurability?: string;
    })
  | (Lifecycle & {
      readonly state: 'running';
      readonly placement?: RecordedPlacement;
      /** Learnt only when the run was resumed. */
      readonly billingMode?: BillingMode;
      /** The model with which the run was resumed, in place of the one before. */
      readonly model?: ModelSelection;
    })
  | (Lifecycle & { readonly state: 'paused' })
  | (Lifecycle & { readonly state: 'completed'; readonly stopReason?: string })
  | (Lifecycle & {
      readonly state: 'failed' | 'cancelled';
      readonly detail?: FailureDetail;
      /** Whether the attempt ran anything before it ended. */
      readonly executed?: boolean;
      readonly stopReason?: string;
    });

export interface Admission {
  /** "external" is an outside agent. */
  readonly kind: 'qiv' | 'external';
  /** The id of `message`. */
  readonly turnId: string;
  readonly message: UserMessage;
  /** Applied before the turn. */
  readonly rewind?: Rewind;
}

export interface Rewind {
  readonly retainedMessageIds: readonly string[];
}

export interface FailureDetail {
  readonly code: string;
  readonly message: string;
  readonly details?: Readonly<Record<string, unknown>>;
}

/** Rows that change the messages that the model is shown. */
export type HistoryBody =
  | { readonly type: 'message.appended'; readonly message: ProviderMessage }
  | {
      readonly type: 'message.envelope-replaced';
      readonly messageId: string;
      readonly replacement: ProviderMessage;
      readonly details?: CompactionDetails;
    }
  | {
      readonly type: 'safeguard.recorded';
      readonly safeguardId: string;
      readonly action: 'nudge' | 'terminate';
      readonly reason: string;
      /** The reminder of a nudge. */
      readonly message?: UserMessage;
    }
  | ({ readonly type: 'history.rewound' } & Rewind)
  | {
      readonly type: 'history.compacted';
      readonly evictedMessageIds: readonly string[];
      readonly summary: ProviderMessage;
      readonly details?: CompactionDetails;
    }
  | {
      readonly type: 'turn.history-projection-committed';
      readonly retainedMessageIds: readonly string[];
      /** The person's message of the turn. */
      readonly message: UserMessage;
      readonly context: JsonObject;
    };

/** How a history was shortened. On the first row of what was done together. */
export interface CompactionDetails {
  /** When: "start_of_turn", "between_turn" or "overflow". */
  readonly lane: string;
  /** "tool_result_clearing" or "summarization". */
  readonly tier: string;
  readonly tokensBefore?: number;
  readonly tokensAfter?: number;
  /** Tool results. */
  readonly cleared?: number;
  /** Messages. */
  readonly evicted?: number;
  readonly summarizerAttempts?: number;
  readonly summarizerUsage?: JsonObject | null;
  /** The history is still longer than it should be. */
  readonly overBudget?: boolean;
  /** "placeholder" when the model gave no summary. */
  readonly summary?: string;
  readonly anchor?: TokenAnchor;
  /** What the model's provider said of the request that was too long. */
  readonly discardedOverflowError?: string;
}

/** How much more a provider counted than we estimate, up to one of its answers. */
export interface TokenAnchor {
  readonly messageId: string;
  readonly tokens: number;
}

export type ApprovalOutcome = 'approved' | 'denied' | 'cancelled';

export type InterruptBody = {
  readonly type: 'interrupt.recorded';
  readonly interruptId: string;
  readonly reason: string;
} & (
  | { readonly phase: 'requested'; readonly payload: InterruptRequest }
  | { readonly phase: 'resolved'; readonly payload: InterruptResolution }
);

export interface InterruptRequest {
  /** "approval", or "external-agent-login" for a sign-in that an outside agent asks for. */
  readonly kind: string;
  readonly prompt?: string;
  readonly agentId?: string;
  readonly context?: unknown;
  readonly [key: string]: unknown;
}

export interface InterruptResolution {
  readonly outcome: ApprovalOutcome;
  readonly optionId?: string;
  readonly response?: unknown;
  /** Why the host answered in the person's place. */
  readonly code?: string;
}

/** How the files of an attempt ended. The run's id stands in the envelope. */
export type TurnSettlementBody = WithoutRunId<TurnSettlementRow>;
type WithoutRunId<Row> = Row extends unknown ? Omit<Row, 'runId'> : never;

/** The paid model calls: told before each is sent, and settled with the gateway's receipt. */
export type InvocationBody =
  | {
      readonly type: 'model.invocation-prepared';
      /** The run's id, its attempt and the number of the call, joined by colons. */
      readonly attemptId: string;
      /** "generation" for the turn's own calls. */
      readonly purpose: string;
      readonly modelId: string;
      readonly principal?: unknown;
    }
  | {
      readonly type: 'model.invocation-bound';
      readonly attemptId: string;
      readonly operationId: string;
      readonly status: 'pending';
    }
  | {
      readonly type: 'model.invocation-settled';
      readonly attemptId: string;
      readonly status: 'voided' | 'terminal';
      readonly operationId?: string;
      readonly outcome?: string;
      readonly chargedCreditAtoms?: unknown;
    };

const historyTypes: ReadonlySet<string> = new Set<HistoryBody['type']>([
  'message.appended',
  'message.envelope-replaced',
  'safeguard.recorded',
  'history.rewound',
  'history.compacted',
  'turn.history-projection-committed',
]);

const settlementTypes: ReadonlySet<string> = new Set<TurnSettlementBody['type']>([
  'turn.finalized',
  'turn.failed',
  'turn.conflicted',
]);

export function isHistoryType(type: string): type is HistoryBody['type'] {
  return historyTypes.has(type);
}

export function isSettlement<Row extends { readonly type: string }>(
  row: Row,
): row is Extract<Row, { readonly type: TurnSettlementBody['type'] }> {
  return settlementTypes.has(row.type);
}
