import type { SessionUpdate } from '@agentclientprotocol/sdk';
import type { AssistantBlock, RowBody } from '@zorlen/agent-host/contract';
import type { ToldEdit } from '@zorlen/types';
import type { Dialect, OwnActivity, PermissionHandle } from '../dialects/dialect.ts';
import type { SessionUsage } from '../dialects/session-usage.ts';
import { createAnswerText, type LiveEventBody } from './answer-text.ts';
import { answerMetadata } from './metadata.ts';
import { createActivityMessage } from './own-activity.ts';
import type { SessionPresentation } from './presentation.ts';
import { createToolCalls, type PermissionPrompt, type PermissionResolution } from './tool-calls.ts';
import { toJson } from './tool-facts.ts';
import { createTurnRows } from './turn-rows.ts';
import { createTurnTotals, type PromptReport } from './turn-totals.ts';

/** The chat as a turn of an outside agent writes it. */
export interface ProjectedTurn {
  append(bodies: readonly RowBody[]): Promise<void>;
  publishLive?(event: LiveEventBody): void;
  /** Asks the person. */
  approve(request: PermissionPrompt): Promise<PermissionResolution>;
  readonly signal: AbortSignal;
  /** Hears which files of the folder the agent has changed, as paths from there, and how. */
  noteChanges?(paths: readonly string[], edits: readonly ToldEdit[]): void;
}

export interface ProjectionOptions {
  readonly agentId: string;
  readonly dialect: Dialect;
  readonly createId: () => string;
  readonly cwd: string;
  readonly qivMcpServerName?: string | undefined;
  readonly priorUsage?: SessionUsage | undefined;
  /** Takes over the message that shows the session. */
  readonly publishSessionState: (presentation: SessionPresentation) => Promise<void>;
  readonly now?: () => number;
}

export interface TurnEnd {
  readonly failure?: { readonly message: string };
  /** Nothing that the agent has begun goes on. */
  readonly isStopped?: boolean;
}

export type TurnProjection = ReturnType<typeof createTurnProjection>;

/** Writes what an outside agent tells during a turn into the chat, in the order in which it tells it. */
export function createTurnProjection(turn: ProjectedTurn, options: ProjectionOptions) {
  const { agentId, dialect, createId, now = Date.now } = options;
  const rows = createTurnRows((bodies) => turn.append(bodies));
  const publishLive = (event: LiveEventBody): void => turn.publishLive?.(event);
  const shared = { agentId, rows, publishLive, createId, now };
  const text = createAnswerText({ ...shared, metadataKey: dialect.metadataKey });
  const toolCalls = createToolCalls({
    ...options,
    ...shared,
    text,
    noteChanges: (paths, edits) => turn.noteChanges?.(paths, edits),
  });
  const activity = createActivityMessage({ ...shared, text });
  const totals = createTurnTotals(options.priorUsage);
  /** The newest presentation of the session, while it waits to be written. */
  let upcoming: SessionPresentation | undefined;
  let title: string | undefined;
  let isFinished = false;

  const writeWithoutText = async (
    content: readonly AssistantBlock[],
    carried?: ReturnType<typeof totals.metadata>,
  ): Promise<void> => {
    const metadata = answerMetadata(agentId, 'final', { timestamp: now() }, carried);
    await rows.write({ id: createId(), role: 'assistant', content, metadata });
  };

  const finish = async (): Promise<void> => {
    await activity.finish();
    await toolCalls.finish();
    const carried = totals.metadata();
    const isCarried = await text.finish(carried);
    if (carried && !isCarried) await writeWithoutText([], carried);
    isFinished = true;
  };

  return {
    /** What the session tells of itself comes as a presentation instead. */
    update(update: SessionUpdate): void {
      if (isFinished) return;
      switch (update.sessionUpdate) {
        case 'agent_message_chunk':
        case 'agent_thought_chunk': {
          const { content } = update;
          const kind = update.sessionUpdate === 'agent_message_chunk' ? 'text' : 'thinking';
          if (content.type === 'text') return text.take(kind, content.text, update);
          text.interrupt();
          return rows.inBackground(async () => {
            await text.flush();
            await writeWithoutText([toJson(content) as unknown as AssistantBlock]);
          });
        }
        case 'tool_call':
        case 'tool_call_update':
          text.interrupt();
          return toolCalls.take(update);
        case 'usage_update': {
          const { used, size, cost } = update;
          return totals.add({
            context: { used, size },
            ...(cost && { cost: { amount: cost.amount, currency: cost.currency } }),
          });
        }
        case 'session_info_update':
          title = update.title ?? title;
          return undefined;
        default:
          return undefined;
      }
    },

    /** Shows what the agent is busy with beside its answer. */
    activity(told: OwnActivity): void {
      if (isFinished) return;
      totals.add({ servedModel: told.model });
      activity.show(told);
    },

    sessionState(presentation: SessionPresentation): void {
      if (isFinished) return;
      const isWaiting = upcoming !== undefined;
      upcoming = presentation;
      if (isWaiting) return;
      rows.inBackground(async () => {
        const newest = upcoming!;
        upcoming = undefined;
        await text.flush();
        await options.publishSessionState(newest);
      });
    },

    approve(request: PermissionPrompt, handle?: PermissionHandle): Promise<PermissionResolution> {
      return toolCalls.approve(request, (asked) => turn.approve(asked), handle);
    },

    report(told: PromptReport): void {
      totals.add(told);
    },

    /** Hears how the turn has ended, before the last of it is written. */
    ended({ failure, isStopped = failure !== undefined }: TurnEnd): void {
      // The chat tells at the end of the turn why it failed, and some agents say it as well.
      if (failure) rows.inBackground(async () => text.takeBack(failure.message));
      if (!isStopped && dialect.leavesCommands) rows.inBackground(toolCalls.leaveCommands);
    },

    /** Ends the projection. It can be tried again when it fails. */
    flush(): Promise<void> {
      return rows.enqueue(async () => {
        if (!isFinished) await finish();
        rows.check();
      });
    },

    /** What the agent has called the session during this turn. */
    get title(): string | undefined {
      return title;
    },
  };
}
