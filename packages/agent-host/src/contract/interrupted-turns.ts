import { transportFailureType } from './failure-diagnostic.ts';
import type { History } from './history.ts';
import type { AssistantMessage, ProviderMessage } from './messages.ts';
import type { ChatLogRow, OpaqueRow } from './rows.ts';
import { isToolCall } from './tool-calls.ts';
import { outsideAgentMarkOf, type OutsideAgentMark } from './whose-words.ts';

/** The turn of an outside agent with which a log ends. For whoever resumes one from the log alone. */
export function externalTurnOf(
  rows: readonly (ChatLogRow | OpaqueRow)[],
): { readonly marker: OutsideAgentMark; readonly messageId: string } | undefined {
  const runId = rows.at(-1)?.runId;
  for (let index = rows.length - 1; index >= 0 && rows[index]!.runId === runId; index -= 1) {
    const row = rows[index]!;
    const message = row.type === 'message.appended' && (row.message as ProviderMessage | undefined);
    if (!message || message.role !== 'user') continue;
    const marker = outsideAgentMarkOf(message);
    return marker && { marker, messageId: message.id };
  }
  return undefined;
}

/**
 * What takes the place of an interrupted answer: only the calls that were answered. Nothing when none was. For whoever
 * resumes a run without asking for that answer again.
 */
export function settledMarkerEnvelope(
  marker: AssistantMessage,
  history: History,
): AssistantMessage | undefined {
  const outputs = history.filter((message) => message.role === 'tool-output');
  const answered = new Set(outputs.map(({ toolCallId }) => toolCallId));
  const content = marker.content.filter((block) => !isToolCall(block) || answered.has(block.id));
  if (!content.some(isToolCall)) return undefined;
  const { errorMessage: _, diagnostics = [], ...metadata } = marker.metadata ?? {};
  const kept = diagnostics.filter(({ type }) => type !== transportFailureType);
  return {
    ...marker,
    content,
    metadata: { ...metadata, ...(kept.length > 0 && { diagnostics: kept }), stopReason: 'toolUse' },
  };
}
