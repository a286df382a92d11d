import type { Message as LoopMessage } from '@earendil-works/pi-ai';

/**
 * Results are written as they come, and words of another device may stand before them. Models are sent them right
 * behind the answer that asked for them, in the order of its calls.
 */
export function inCallOrder<Message extends LoopMessage>(messages: readonly Message[]): Message[] {
  const moved = new Set<Message>();
  return messages.flatMap((message, place) => {
    if (moved.has(message)) return [];
    if (message.role !== 'assistant') return [message];
    const results = message.content.flatMap((block) => {
      if (block.type !== 'toolCall') return [];
      const isResult = (other: Message) =>
        other.role === 'toolResult' && other.toolCallId === block.id && !moved.has(other);
      const result = findFrom(messages, place + 1, isResult);
      if (!result) return [];
      moved.add(result);
      return [result];
    });
    return [message, ...results];
  });
}

/** Searches without a copy of the rest: most results stand close by, and chats are long. */
function findFrom<Item>(
  items: readonly Item[],
  start: number,
  test: (item: Item) => boolean,
): Item | undefined {
  for (let place = start; place < items.length; place += 1) {
    if (test(items[place]!)) return items[place];
  }
  return undefined;
}
