import { CodedError } from '@zorlen/core';
import type { CommandPayload } from '../contract/commands.ts';
import type { History } from '../contract/history.ts';
import type { RunEntry } from '../contract/ledger.ts';
import type { UserMessage } from '../contract/messages.ts';
import type { ChatLogRow, OpaqueRow } from '../contract/rows.ts';
import type {
  BillingMode,
  ModelSelection,
  RunConfiguration,
} from '../contract/run-configuration.ts';
import { holdsAnswer, openToolCalls } from '../contract/tool-calls.ts';
import type { TurnEngine } from '../contract/turn-engine.ts';
import type { PreparedAdmission, PreparedResume } from '../run/events.ts';
import { storeUploads, type UploadStore } from './store-uploads.ts';

/** Who runs turns: Qiv's own agent, and outside ones. */
export interface TurnEngines {
  readonly qiv?: TurnEngine | undefined;
  readonly external?: TurnEngine | undefined;
}

export function engineFor(engines: TurnEngines, kind: 'qiv' | 'external'): TurnEngine {
  const engine = engines[kind];
  if (engine) return engine;
  throw new CodedError(
    'AGENT_UNAVAILABLE',
    kind === 'qiv'
      ? 'No agent is set up here, so the chat can only be read.'
      : 'Outside agents can’t be run here. Choose a model to go on with Qiv’s own agent.',
  );
}

export function kindOf(configuration: RunConfiguration): 'qiv' | 'external' {
  return 'agent' in configuration ? 'external' : 'qiv';
}

/**
 * With what a run is resumed: what the person has chosen now. The recorded configuration may be somebody else's, so
 * nothing of it counts but who answers.
 */
export function configurationToGoOn(
  kind: 'qiv' | 'external',
  recorded: RunConfiguration,
  brought: RunConfiguration | undefined,
): RunConfiguration {
  if (brought && kindOf(brought) === kind) return brought;
  if (kindOf(recorded) !== kind) {
    const message = 'This run can’t be resumed. Say in a new message how to go on.';
    throw new CodedError('RESUME_UNAVAILABLE', message);
  }
  return 'agent' in recorded
    ? { agent: { agentId: recorded.agent.agentId } }
    : { model: recorded.model };
}

export async function prepareAdmission(
  engines: TurnEngines,
  payload: CommandPayload<'start'>,
  uploads: UploadStore,
): Promise<PreparedAdmission & { readonly message: UserMessage }> {
  const { trigger, retainedMessageIds = [], configuration, checkoutId } = payload;
  const kind = kindOf(configuration);
  const admitted = await engineFor(engines, kind).admit?.(configuration);
  const message = await storeUploads(payload.message, uploads);
  const rewind = trigger === 'submit' ? undefined : { retainedMessageIds };
  const request = requestTextOf(message);
  return {
    message,
    kind,
    turnId: message.id,
    intent: [
      {
        type: 'run.lifecycle',
        state: 'admitted',
        admission: { kind, turnId: message.id, message, ...(rewind && { rewind }) },
        configuration,
        ...(admitted?.billingMode && { billingMode: admitted.billingMode }),
      },
    ],
    start: rewind ? [{ type: 'history.rewound', ...rewind }] : [],
    ...(checkoutId !== undefined && { checkoutId }),
    ...(request && { request }),
  };
}

export interface ResumedRun {
  readonly runId: string;
  readonly message: UserMessage;
  /** Who pays for the run, if it wasn't known before. */
  readonly billingMode?: BillingMode | undefined;
  /** The model that answers from here on, if it is another one. */
  readonly model?: ModelSelection | undefined;
}

export function prepareResume(
  { kind = 'qiv', turnId, committed }: RunEntry,
  history: History,
  rows: readonly (ChatLogRow | OpaqueRow)[],
  { runId, message, billingMode, model }: ResumedRun,
): PreparedResume {
  // Words that a failure has saved are in the history too, but the turn around them has yet to begin.
  const hasBegun =
    kind === 'external'
      ? committed
      : rows.some((row) => row.runId === runId && row.type === 'turn.history-projection-committed');
  const isDone = hasBegun && kind === 'qiv' && isAnswered(history);
  const request = requestTextOf(message);
  return {
    kind,
    turnId: turnId ?? message.id,
    mode: isDone ? 'complete' : hasBegun ? 'continue' : 'turn',
    intent: [
      {
        type: 'run.lifecycle',
        state: 'running',
        ...(billingMode && { billingMode }),
        ...(model && { model }),
      },
    ],
    ...(request && { request }),
  };
}

/** Whether the last answer came whole, and only its end wasn't written. */
function isAnswered(history: History): boolean {
  const last = history.at(-1);
  return (
    last?.role === 'assistant' &&
    last.metadata?.stopReason === 'stop' &&
    holdsAnswer(last) && // one that holds nothing is asked for again
    openToolCalls(history).size === 0
  );
}

/** What the person asked for, as one text. */
export function requestTextOf({ content }: UserMessage): string | undefined {
  if (typeof content === 'string') return content.trim() || undefined;
  const texts = content.map((block) => (block.type === 'text' ? block.text : ''));
  return texts.join('').trim() || undefined;
}
