import type { AssistantMessage, Message as LoopMessage } from '@earendil-works/pi-ai';
import { calculateContextTokens } from '@earendil-works/pi-ai/utils/estimate';
import type { History } from '../../contract/history.ts';
import type { TokenAnchor } from '../../contract/rows.ts';
import { durableAttachmentsOf } from '../attachment-budget.ts';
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
  const last = messages[lastCounted(messages)];
  if (last && carried?.messageId === last.stored.id) {
    return { tokens: carried.tokens + estimated, anchor: carried };
  }
  const count = providersCount(messages);
  if (!last || !count) return { tokens: estimated };
  const tokens = Math.max(0, count.tokens - messageTokens(count.messages));
  return { tokens: tokens + estimated, anchor: { messageId: last.stored.id, tokens } };
}

/** How much longer texts can be than we estimate, such as code and digests. */
const TEXT_ERROR = 1.25;

/**
 * Gives pictures and documents what the provider has counted beyond all texts. Some models take tens of thousands of
 * tokens for a picture, and a data sheet has as many. `others` are sent along, and `carried` is the anchor of the last
 * compaction, which may have removed some that were counted.
 */
export function weighAttachments(
  messages: readonly ShownMessage[],
  {
    history,
    others,
    carried,
  }: {
    readonly history: History;
    readonly others: readonly LoopMessage[];
    readonly carried?: TokenAnchor | undefined;
  },
): readonly ShownMessage[] {
  const count = providersCount(messages);
  if (!count || carried?.messageId === count.messages.at(-1)!.stored.id) return messages;
  const sent = [...count.messages, ...others.map((message) => ({ message }))];
  const beyond = count.tokens - messageTokens(sent) * TEXT_ERROR;
  if (beyond <= 0) return messages;
  const attached = new Map(history.map((one) => [one.id, durableAttachmentsOf(one).length]));
  const attachedTo = ({ stored }: ShownMessage) => attached.get(stored.id) ?? 0;
  const all = count.messages.reduce((sum, message) => sum + attachedTo(message), 0);
  if (all === 0) return messages;
  // The newest may be lighter, and nobody is refused for a guess.
  return messages.map((message, place) => {
    const own = place < count.messages.length ? attachedTo(message) : 0;
    return own === 0 ? message : { ...message, attachmentTokens: Math.floor((beyond * own) / all) };
  });
}

/** What the provider counted last, and the messages that it counted. */
function providersCount(
  messages: readonly ShownMessage[],
): { readonly tokens: number; readonly messages: readonly ShownMessage[] } | undefined {
  const place = lastCounted(messages);
  if (place < 0) return undefined;
  const { message: last } = messages[place]!;
  // What was counted then has been summarized since.
  if (messages.some((one) => isSummary(one) && one.message.timestamp >= last.timestamp)) {
    return undefined;
  }
  return {
    tokens: reportedTokens(last as AssistantMessage),
    messages: messages.slice(0, place + 1),
  };
}

function lastCounted(messages: readonly ShownMessage[]): number {
  return messages.findLastIndex(({ message }) => {
    return message.role === 'assistant' && reportedTokens(message) > 0;
  });
}

function reportedTokens({ stopReason, usage }: AssistantMessage): number {
  const isWhole = stopReason !== 'aborted' && stopReason !== 'error';
  return isWhole ? calculateContextTokens(usage) : 0;
}
