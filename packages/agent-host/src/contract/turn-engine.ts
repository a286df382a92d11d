// What runs the turns of a chat. The agent host decides when a turn runs, stops and has ended; an engine runs it.

import type { TurnKey, TurnPlacement } from '@zorlen/types';
import type { AnsweredApproval } from './approvals.ts';
import type { CommandAnswer, CommandPayload } from './commands.ts';
import type { InvocationEntry } from './ledger.ts';
import type { LiveEvent } from './live-events.ts';
import type { ProviderMessage, UserMessage } from './messages.ts';
import type { BillingMode, RunConfiguration } from './run-configuration.ts';
import type { ApprovalOutcome, ChatLogRow, OpaqueRow, RowBody, RowBodyOf } from './rows.ts';

export interface TurnEngine<Tools = unknown> {
  /** Loads what the first turn would wait for. */
  prepare?(): Promise<void>;
  /** Whether such a run can be started now. A refusal is thrown, with a code and what the person can do. */
  admit?(configuration: RunConfiguration): Promise<{ readonly billingMode?: BillingMode }>;
  /** Begins a turn. When it throws, the run has failed with that error. */
  start(turn: Turn<Tools>): Promise<TurnDriver> | TurnDriver;
  /**
   * Receipts for paid model calls that the chat has left open. "all" fails with what the person can do when one is
   * missing, "known" looks once and gives those that there are.
   */
  settleCalls?(
    calls: readonly InvocationEntry[],
    needed: 'all' | 'known',
    signal: AbortSignal,
  ): Promise<readonly RowBodyOf<'model.invocation-settled'>[]>;
  /**
   * Hears of each answer that the person gives here to a tool's question, also when the run that has asked is over.
   * The question is told as the chat shows it: whether this engine has asked it is for the engine to know.
   */
  answerApproval?(answered: AnsweredApproval): Promise<void>;
}

export interface Turn<Tools = unknown> {
  readonly key: TurnKey;
  /**
   * "turn" says the person's message and goes on from there. "continue" takes up a turn that stands in the history
   * already, after a stop, a failure or an answer of the person.
   */
  readonly mode: 'turn' | 'continue';
  readonly message: UserMessage;
  readonly configuration: RunConfiguration;
  readonly billingMode: BillingMode | undefined;
  /** Absent when the agent works in the project folder itself. */
  readonly placement: TurnPlacement<Tools> | undefined;
  readonly leaderEpoch: string;
  readonly chat: TurnChat;
  /** Shown in pages that follow the chat, and not kept. */
  readonly publishLive: (event: LiveEvent) => void;
  readonly report: (report: TurnReport) => void;
  /**
   * Pauses the run of the own agent until the person has answered. The driver is then told to abort; the answer
   * stands in the chat when the run is resumed.
   */
  readonly interrupt: (interrupt: InterruptCall) => Promise<CommandAnswer>;
}

export type InterruptCall = Omit<CommandPayload<'interrupt'>, 'chatId' | 'runId'>;

/** The chat as a turn reads and writes it. */
export interface TurnChat {
  /** Settles once the rows are on disk. All of them belong to the turn's run. */
  append(bodies: readonly RowBody[]): Promise<void>;
  rows(): Promise<readonly (ChatLogRow | OpaqueRow)[]>;
  /** The messages that the model is shown. Fails with "HISTORY_INVALID" when rows can't be applied. */
  history(): Promise<readonly ProviderMessage[]>;
  /** `path` as in a file reference, or that of its JPEG. */
  readAttachment(path: string): Promise<Uint8Array>;
  writeAttachment(path: string, bytes: Uint8Array): Promise<void>;
}

export interface TurnDriver {
  /**
   * Hands the person's words to the running agent. They count as delivered once they are appended as a user
   * message whose id is `steerMessageId(commandId)`.
   */
  steer(commandId: string, message: string): void;
  /** The end is reported as always. With "relinquish", nothing may be written any more. */
  abort(reason: AbortReason): void;
  /** Ends by force what an abort didn't stop in time. */
  kill?(): void;
  /** The person's answer to an "approvalRequested". */
  decide(resolution: ApprovalResolution): void;
}

export type AbortReason = 'cancel' | 'interrupt' | 'close' | 'relinquish';

export interface ApprovalResolution {
  readonly interruptId: string;
  readonly outcome: ApprovalOutcome;
  readonly optionId?: string;
  readonly payload?: unknown;
}

export type TurnReport =
  /** The last report of a turn. What it wrote is durable by then. */
  | {
      readonly type: 'agentEnded';
      readonly outcome: 'completed' | 'aborted' | 'failed';
      readonly failure?: {
        readonly code?: string;
        readonly message: string;
        readonly details?: Readonly<Record<string, unknown>>;
      };
      readonly stopReason?: string;
    }
  /** An outside agent waits for the person while it runs. */
  | {
      readonly type: 'approvalRequested';
      readonly interruptId: string;
      readonly request: ApprovalPrompt;
    };

export interface ApprovalPrompt {
  readonly prompt: string;
  readonly agentId?: string;
  readonly payload?: unknown;
}

const steerPrefix = 'steer:';

export function steerMessageId(commandId: string): string {
  return steerPrefix + commandId;
}

/** The command whose words the message holds. */
export function steerCommandOf(messageId: string): string | undefined {
  return messageId.startsWith(steerPrefix) ? messageId.slice(steerPrefix.length) : undefined;
}
