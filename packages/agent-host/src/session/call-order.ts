import type { Message as LoopMessage, ToolResultMessage } from '@earendil-works/pi-ai';

/** Results are written as they come. Models are sent them in the order of the calls. */
export function inCallOrder<Message extends LoopMessage>(messages: readonly Message[]): Message[] {
  const ordered = [...messages];
  for (let place = 0; place < ordered.length; place += 1) {
    const answer = ordered[place]!;
    if (answer.role !== 'assistant') continue;
    let end = place + 1;
    while (ordered[end]?.role === 'toolResult') end += 1;
    if (end - place < 3) continue; // one result alone is in order
    const calls = answer.content.flatMap((block) => (block.type === 'toolCall' ? [block.id] : []));
    const rankOf = (result: Message): number => {
      const rank = calls.indexOf((result as ToolResultMessage).toolCallId);
      return rank < 0 ? calls.length : rank;
    };
    const results = ordered.slice(place + 1, end).toSorted((a, b) => rankOf(a) - rankOf(b));
    ordered.splice(place + 1, results.length, ...results);
  }
  return ordered;
}
