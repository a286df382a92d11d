import type { History } from '../contract/history.ts';
import type { ProviderMessage, ToolOutputMessage } from '../contract/messages.ts';
import type { ChatLogRow, OpaqueRow } from '../contract/rows.ts';
import { callsOf, holdsAnswer, openToolCalls } from '../contract/tool-calls.ts';
import { isCheckpoint } from '../messages/conversion.ts';

/** The ids of all calls that the chat ever had, also of those that the model no longer sees. */
export function callIdsIn(rows: readonly (ChatLogRow | OpaqueRow)[]): Set<string> {
  const ids = new Set<string>();
  for (const row of rows) {
    const message = messageOf(row);
    if (!message) continue;
    if ('toolCallId' in message) ids.add(message.toolCallId);
    if (!Array.isArray(message.content)) continue;
    for (const { toolCallId } of callsOf(message)) ids.add(toolCallId);
  }
  return ids;
}

/** Whether the model has said or called anything in the run, other than in answers that broke off. */
export function hasAnswered(rows: readonly (ChatLogRow | OpaqueRow)[], runId: string): boolean {
  return rows.some((row) => {
    const message = row.runId === runId ? messageOf(row) : undefined;
    return message !== undefined && holdsAnswer(message) && !isCutOff(message);
  });
}

function isCutOff(answer: ProviderMessage): boolean {
  const { stopReason } = answer.metadata ?? {};
  return isCheckpoint(answer) || stopReason === 'aborted' || stopReason === 'error';
}

function messageOf(row: ChatLogRow | OpaqueRow): ProviderMessage | undefined {
  const { message, replacement } = row as {
    readonly message?: ProviderMessage;
    readonly replacement?: ProviderMessage;
  };
  return replacement ?? message;
}

/**
 * Results for the calls that ran when the host was lost. Nobody knows what became of them, and the model has to be
 * told so: providers take no call without a result.
 */
export function lostResults(
  history: History,
  createId: () => string,
  timestamp: number,
): ToolOutputMessage[] {
  const answer = history.findLast(({ role }) => role === 'assistant');
  // Only the answered calls of an answer that was cut off are sent again.
  if (!answer || isCutOff(answer)) return [];
  const open = openToolCalls(history.slice(history.indexOf(answer)));
  return callsOf(answer)
    .filter(({ toolCallId }) => open.has(toolCallId))
    .map((call) => ({
      id: createId(),
      role: 'tool-output',
      ...call,
      content: {
        errorCode: 'CLIENT_DISCONNECTED',
        message: 'Qiv stopped during this call. Look at what it has done before you repeat it.',
      },
      isError: true,
      metadata: { timestamp },
    }));
}
