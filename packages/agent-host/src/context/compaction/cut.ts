import {
  isSummary,
  messageTokens,
  tokensOf,
  userText,
  type ShownMessage,
} from './shown-message.ts';

/** The first message that is kept whole. Those before it are summarized. */
export function tokenBudgetCutoff(
  messages: readonly ShownMessage[],
  keepRecentTokens: number,
): number {
  const cutPoints = messages.flatMap((message, place) =>
    isValidCutPoint(message) && !isSummary(message) ? [place] : [],
  );
  const pointFrom = (place: number) => cutPoints.find((point) => point >= place);
  let cutoff = cutPoints[0] ?? 0;

  let recent = 0;
  for (let place = messages.length - 1; place >= 0; place -= 1) {
    if (isSummary(messages[place]!)) continue;
    recent += tokensOf(messages[place]!);
    if (recent < keepRecentTokens) continue;
    cutoff = pointFrom(place) ?? cutoff;
    break;
  }
  if (cutoff === 0 && messages.length > 1) cutoff = cutPoints.findLast((point) => point > 0) ?? 0;

  // A turn is kept with its words where there is room for all of it.
  if (messages[cutoff]?.message.role !== 'user') {
    const words = messages.findLastIndex(
      ({ message }, place) => place <= cutoff && message.role === 'user',
    );
    if (words > 0) cutoff = words;
  }
  while (messageTokens(messages.slice(cutoff)) > keepRecentTokens) {
    const later = pointFrom(cutoff + 1);
    if (later === undefined) break;
    cutoff = later;
  }
  return cutoff;
}

/** No provider takes a result whose call was cut away. */
function isValidCutPoint({ message }: ShownMessage): boolean {
  return message.role === 'user' || message.role === 'assistant';
}

const openingTag = /<[a-z][\w:-]*(?:\s[^>]*)?>/gi;

/** What stays in the history though it stands before the cut: the person's last words, and standing instructions. */
export function keepContext(messages: readonly ShownMessage[]): {
  readonly tags: readonly string[];
  readonly messages: readonly ShownMessage[];
} {
  const newestOfTag = new Map<string, ShownMessage>();
  const tags = new Set<string>();
  const kept = new Set<ShownMessage>();
  let newestWords: ShownMessage | undefined;
  for (const message of messages) {
    if (isSummary(message)) continue;
    const own = openingTagsOf(userText(message));
    for (const tag of own) {
      tags.add(tag);
      const isSafety = tag.toLowerCase().includes('safety');
      if (isSafety) kept.add(message);
      if (isSafety || isReminderTag(tag)) newestOfTag.set(tag, message);
    }
    const { role, metadata } = message.stored;
    const isPersons = role === 'user' && metadata?.qivInternal === undefined;
    if (isPersons && !own.some(isReminderTag)) newestWords = message;
  }
  for (const message of newestOfTag.values()) kept.add(message);
  if (newestWords) kept.add(newestWords);
  return { tags: [...tags], messages: messages.filter((message) => kept.has(message)) };
}

function openingTagsOf(text: string): readonly string[] {
  // Behind the last ">" no tag ends, and each "<" there would be followed to the end of the text.
  return text.slice(0, text.lastIndexOf('>') + 1).match(openingTag) ?? [];
}

function isReminderTag(tag: string): boolean {
  return tag.toLowerCase().includes('system-reminder');
}
