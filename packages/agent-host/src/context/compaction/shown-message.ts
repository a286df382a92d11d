import type { Message as LoopMessage } from '@earendil-works/pi-ai';
import { estimateMessageTokens } from '@earendil-works/pi-ai/utils/estimate';
import type { ProviderMessage } from '../../contract/messages.ts';
import { isCompactionSummaryRow } from '../../contract/summary.ts';

/** A message of the history as the chat keeps it, and as the agent loop has it. */
export interface ShownMessage {
  readonly stored: ProviderMessage;
  readonly message: LoopMessage;
  /** What its pictures and documents take beyond the estimate. */
  readonly attachmentTokens?: number;
}

type Estimated = Pick<ShownMessage, 'message' | 'attachmentTokens'>;

const estimates = new WeakMap<LoopMessage, number>();

export function tokensOf({ message, attachmentTokens = 0 }: Estimated): number {
  const estimate = estimates.getOrInsertComputed(message, () => estimateMessageTokens(message));
  return estimate + attachmentTokens;
}

/** The estimated tokens of them all. */
export function messageTokens(messages: readonly Estimated[]): number {
  return messages.reduce((sum, message) => sum + tokensOf(message), 0);
}

export function isSummary({ stored }: ShownMessage): boolean {
  return isCompactionSummaryRow(stored);
}

/** The words of a user message. Others have none that count here. */
export function userText({ message }: ShownMessage): string {
  if (message.role !== 'user') return '';
  const { content } = message;
  if (typeof content === 'string') return content;
  return content.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
}
