import type { JsonObject } from '@zorlen/core';
import { isPlainRecord } from '@zorlen/core';
import type { OwnAgentConfiguration } from '../contract/run-configuration.ts';
import type { ChatLogRow, OpaqueRow } from '../contract/rows.ts';

/** With what a turn was begun. It is kept in the chat, so that a resumed turn begins with the same. */
export interface TurnContext {
  readonly systemPrompt: string;
  readonly configuration: OwnAgentConfiguration;
}

export function turnContextRow(context: TurnContext): JsonObject {
  // Messages that go in front of the person's, in this turn and once it was summarized.
  const messages = { initialMessages: [], postCompactionMessages: [] };
  return { ...(JSON.parse(JSON.stringify(context)) as JsonObject), ...messages };
}

/** The system prompt of the turn with this message. */
export function committedSystemPrompt(
  rows: readonly (ChatLogRow | OpaqueRow)[],
  turnId: string,
): string | undefined {
  const row = rows.findLast(({ type, message }: any) => {
    return type === 'turn.history-projection-committed' && message?.id === turnId;
  });
  const context = row && 'context' in row ? row.context : undefined;
  const systemPrompt = isPlainRecord(context) ? context.systemPrompt : undefined;
  return typeof systemPrompt === 'string' ? systemPrompt : undefined;
}
