import type { AssistantMessage } from '@earendil-works/pi-ai';
import { calculateContextTokens } from '@earendil-works/pi-ai/utils/estimate';
import type { TokenAnchor } from '../../contract/rows.ts';
import { isSummary, messageTokens, type ShownMessage } from './shown-message.ts';

export interface ContextTokens {
  readonly tokens: number;
  /** Present when a provider's own count stands behind it. */
  readonly anchor?: TokenAnchor;
}

/**
 * Counts as the provider does, as far as it has told: what it counted more than we estimate, such as for tools and
 * documents, is added to the estimate. `carried` is the anchor of the last compaction.
 */
export function contextTokens(
  messages: readonly ShownMessage[],
  carried?: TokenAnchor,
): ContextTokens {
  const estimated = messageTokens(messages);
  const last = messages.findLastIndex(({ message }) => {
    return message.role === 'assistant' && reportedTokens(message) > 0;
  });
  if (last < 0) return { tokens: estimated };
  const { message, stored } = messages[last]!;
  if (carried?.messageId === stored.id) {
    return { tokens: carried.tokens + estimated, anchor: carried };
  }
  // What was counted then has been summarized since.
  if (messages.some((one) => isSummary(one) && one.message.timestamp >= message.timestamp)) {
    return { tokens: estimated };
  }
  const reported = reportedTokens(message as AssistantMessage);
  const tokens = Math.max(0, reported - messageTokens(messages.slice(0, last + 1)));
  return { tokens: tokens + estimated, anchor: { messageId: stored.id, tokens } };
}

function reportedTokens({ stopReason, usage }: AssistantMessage): number {
  const isWhole = stopReason !== 'aborted' && stopReason !== 'error';
  return isWhole ? calculateContextTokens(usage) : 0;
}
