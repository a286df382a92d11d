import type { ProviderMessage, UserMessage } from './messages.ts';

const summaryKind = 'compaction-summary';

/** What takes the place of older messages when a chat no longer fits the model. */
export function summaryMessage(id: string, summary: string, timestamp: number): UserMessage {
  return {
    id,
    role: 'user',
    content: `<summary>\n${summary}\n</summary>`,
    metadata: { qivInternal: { kind: summaryKind }, timestamp },
  };
}

/** A person may write such tags too, so the host's own mark is asked for as well. */
export function isCompactionSummaryRow(message: ProviderMessage): message is UserMessage {
  if (message.role !== 'user' || message.metadata?.qivInternal?.kind !== summaryKind) return false;
  const { content } = message;
  const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : content;
  const text = blocks.map((block) => ('text' in block ? block.text : '')).join('');
  return /^<summary>\n[^]*\n<\/summary>$/.test(text);
}

/** What the summary says, without what marks it. */
export function summaryTextOf({ content }: ProviderMessage): string {
  return String(content).replace(/^<summary>\n|\n<\/summary>$/g, '');
}
