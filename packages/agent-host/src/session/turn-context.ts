// What the host puts in front of a turn. It stands in the turn's own row and not in the history, so it is laid into
// the model's view anew each time, also once the turn was summarized.

import { isEqual, type JsonObject } from '@zorlen/core';
import { isCompactionSummaryRow } from '../contract/summary.ts';
import type { History } from '../contract/history.ts';
import { userMessageSchema, type ProviderMessage, type UserMessage } from '../contract/messages.ts';
import type { OwnAgentConfiguration } from '../contract/run-configuration.ts';
import type { ChatLogRow, OpaqueRow } from '../contract/rows.ts';

/** What a turn was begun with. It is kept in the chat, so that a resumed turn begins with the same. */
export interface TurnContext extends ContextMessages {
  readonly systemPrompt: string;
  readonly configuration: OwnAgentConfiguration;
}

export interface ContextMessages {
  /** The messages in front of the person's own. */
  readonly initialMessages: readonly UserMessage[];
  /**
   * The messages in front of the person's own once a summary stands before them. It may have taken along what the model
   * had read.
   */
  readonly postCompactionMessages: readonly UserMessage[];
}

export function turnContextRow(context: TurnContext): JsonObject {
  return JSON.parse(JSON.stringify(context)) as JsonObject;
}

/** Whether the context of a turn is one that counts here. */
export type IsOwnContext = (turnId: string, context: JsonObject) => boolean;

/** The system prompt of the turn with this message. */
export function committedSystemPrompt(
  rows: readonly (ChatLogRow | OpaqueRow)[],
  turnId: string,
  isOwnContext: IsOwnContext,
): string | undefined {
  const row = (rows as readonly ChatLogRow[]).findLast(
    (one) => one.type === 'turn.history-projection-committed' && one.message.id === turnId,
  );
  const context = row && 'context' in row ? (row.context as JsonObject) : undefined;
  if (!context || !isOwnContext(turnId, context)) return undefined;
  const { systemPrompt } = context;
  return typeof systemPrompt === 'string' ? systemPrompt : undefined;
}

export interface CommittedTurn {
  /** The id of the person's message. */
  readonly anchorId: string;
  readonly context: ContextMessages;
  /** The ids of the summaries that were written while the turn's run went on. */
  readonly summaryIds: readonly string[];
}

/** Returns the turns in the order in which they were begun first. */
export function committedTurnContexts(
  rows: readonly (ChatLogRow | OpaqueRow)[],
  isOwnContext: IsOwnContext,
): readonly CommittedTurn[] {
  const turns = new Map<string, CommittedTurn & { readonly runId: string; summaryIds: string[] }>();
  for (const row of rows as readonly ChatLogRow[]) {
    const { runId } = row;
    if (row.type === 'turn.history-projection-committed') {
      const { id: anchorId } = row.message;
      const isOwn = isOwnContext(anchorId, row.context);
      turns.set(anchorId, {
        anchorId,
        context: isOwn ? contextMessagesIn(row.context) : noMessages,
        runId,
        summaryIds: [],
      });
    } else if (row.type === 'history.compacted') {
      for (const turn of turns.values()) {
        if (turn.runId === runId) turn.summaryIds.push(row.summary.id);
      }
    }
  }
  return [...turns.values()];
}

/** Lays the messages of each turn in front of it, or behind the summary that took its place. */
export function attachTurnContexts(history: History, turns: readonly CommittedTurn[]): History {
  const present = new Set(history.map(({ id }) => id));
  const places = new Map<string, ContextMessages>();
  for (const { anchorId, context, summaryIds } of turns) {
    const place = present.has(anchorId)
      ? anchorId
      : summaryIds.findLast((summaryId) => present.has(summaryId));
    if (place !== undefined) places.set(place, context);
  }

  const shown: ProviderMessage[] = [];
  let isSummarized = false;
  let last: readonly UserMessage[] = [];
  const insert = (at: number, context: ContextMessages): void => {
    const messages = isSummarized ? context.postCompactionMessages : context.initialMessages;
    const lasting = messages.filter((message) => !isOfMoment(message));
    const isKnown = saySame(lasting, last);
    shown.splice(at, 0, ...(isKnown ? messages.filter(isOfMoment) : messages));
    if (lasting.length > 0) last = lasting;
  };
  for (const message of history) {
    const context = places.get(message.id);
    if (isCompactionSummaryRow(message)) {
      isSummarized = true;
      shown.push(message);
      if (context) insert(shown.length, context);
      continue;
    }
    if (context) insert(shown.findLastIndex((before) => !opensTurn(before)) + 1, context);
    shown.push(message);
  }
  return shown;
}

/** The host's messages that belong to the turn behind them. */
function opensTurn({ role, metadata }: ProviderMessage): boolean {
  return role === 'user' && metadata?.qivInternal?.['opensTurn'] === true;
}

/** Whether the message tells of its turn alone. The others hold until there are new ones. */
function isOfMoment({ metadata }: UserMessage): boolean {
  return metadata?.qivInternal?.['isOfMoment'] === true;
}

function saySame(first: readonly UserMessage[], second: readonly UserMessage[]): boolean {
  const contentsOf = (messages: readonly UserMessage[]) => messages.map(({ content }) => content);
  return isEqual(contentsOf(first), contentsOf(second));
}

const noMessages: ContextMessages = { initialMessages: [], postCompactionMessages: [] };

/** Rows may come from other versions, so what isn't a list of messages counts as none. */
function contextMessagesIn(context: JsonObject): ContextMessages {
  const read = (value: unknown) => userMessageSchema.array().safeParse(value).data ?? [];
  return {
    initialMessages: read(context.initialMessages),
    postCompactionMessages: read(context.postCompactionMessages),
  };
}
