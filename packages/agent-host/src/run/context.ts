// What the machine of a chat's runs knows. All that is durable is the ledger; the rest lives as long as the machine.

import type { RecordedPlacement, TurnKey, TurnSettlementRow } from '@zorlen/types';
import type { RunCommand } from '../contract/commands.ts';
import type { ChatLedger } from '../contract/ledger.ts';
import type { FailureDetail, RowBody } from '../contract/rows.ts';
import type { ApprovalPrompt, ApprovalResolution, InterruptCall } from '../contract/turn-engine.ts';
import type { Refusal } from './events.ts';

export interface RunInput {
  readonly chatId: string;
  /** The term under which the machine's rows are written. */
  readonly leaderEpoch: string;
  /** Whether turns are placed on checkouts. */
  readonly placement: boolean;
}

export interface RunContext extends RunInput {
  /** What the log tells of the chat, and nothing else. */
  readonly ledger: ChatLedger;
  /** The attempts whose files the placement port still held when the log was opened. */
  readonly held: readonly TurnKey[];
  /** Numbers the appends. */
  readonly seq: number;
  /** The one append whose outcome the machine waits for. */
  readonly pending: string | undefined;
  /** The command whose rows are being written while no run is live. */
  readonly write: { readonly commandId: string } | undefined;
  /** The run that is being started, runs or ends. */
  readonly slot: RunSlot | undefined;
  /** Commands that have to wait until the machine can decide on them. */
  readonly waiting: readonly RunCommand[];
  readonly settle: SettlingAttempt | undefined;
  /** The settlements that the port has told, by attempt. It tells each once. */
  readonly published: ReadonlyMap<string, TurnSettlementRow>;
  /** Why the machine ends. */
  readonly cause: EndCause | undefined;
  readonly failure: Refusal | undefined;
  /** The chat had a run whose host is gone. */
  readonly takeover: boolean;
}

export type EndCause = 'close' | 'evicted' | 'relinquish' | 'fenced' | 'fault' | 'openFailed';

export interface RunSlot {
  readonly commandId: string;
  readonly verb: 'start' | 'resume';
  /** The attempt is 0 until the command is in the log. */
  readonly key: TurnKey;
  readonly checkoutId: string | undefined;
  /** Unknown until the command is prepared. */
  readonly kind: 'qiv' | 'external' | undefined;
  /** "complete" when a resumed run has nothing left to do. */
  readonly mode: TurnMode;
  /** Rows that are written when the attempt starts. */
  readonly start: readonly RowBody[];
  /** What the person asked for. */
  readonly request: string | undefined;
  readonly placement: RecordedPlacement | undefined;
  /** The steers that the driver has, and that aren't in the log yet. */
  readonly steers: readonly string[];
  readonly started: boolean;
  readonly ending: RunEnding | undefined;
  /** An outside agent's questions that wait until the one before them is written. */
  readonly questions: readonly Question[];
  /** The question that is being written. */
  readonly asking: string | undefined;
  /** The person's answer that is being written. */
  readonly decision:
    | { readonly commandId: string; readonly resolution: ApprovalResolution }
    | undefined;
}

export type TurnMode = 'turn' | 'continue' | 'complete';

export interface Question {
  readonly interruptId: string;
  readonly request: ApprovalPrompt;
}

export interface RunEnding {
  readonly reason: 'cancel' | 'close' | 'interrupt' | 'refused' | 'ended';
  /** The command that ended the run. */
  readonly commandId?: string;
  readonly outcome?: 'completed' | 'aborted' | 'failed';
  readonly failure?: Partial<FailureDetail> & { readonly message: string };
  readonly stopReason?: string;
  readonly interrupt?: InterruptCall;
  /** How the files of an attempt ended that was never placed. */
  readonly settlement?: RowBody;
  /** The driver was asked to stop and didn't. */
  readonly overdue?: true;
}

export interface SettlingAttempt {
  readonly key: TurnKey;
  /** Whether the files are saved as a revision. */
  readonly cut: boolean;
  /** The port has completed the attempt. */
  readonly answered: boolean;
  readonly row: TurnSettlementRow | undefined;
  /** Why the files or the end couldn't be saved the last time. */
  readonly delay?: string | undefined;
}

export function sameAttempt(first: TurnKey | undefined, second: TurnKey): boolean {
  return first !== undefined && nameOfAttempt(first) === nameOfAttempt(second);
}

export function nameOfAttempt({ runId, attempt }: TurnKey): string {
  return `${runId}:${attempt}`;
}
