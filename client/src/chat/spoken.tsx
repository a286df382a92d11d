import { useMemo, useRef } from 'preact/hooks';
import type { Chat } from './chat.ts';
import { wordsOfEnd } from './failure-words.ts';
import { plainTextOf } from './markdown.tsx';
import { isWholeAnswer, type Entry } from './transcript.ts';

/**
 * What screen readers read out: each answer once it is whole, and how a turn ended. In the list of messages, they would
 * read an answer from its beginning again with every few words that come to it.
 */
export function Spoken({ chat, doing }: { readonly chat: Chat; readonly doing: string }) {
  /** What stood there already when the chat was opened. */
  const old = useRef<string>(undefined);
  const { value: entries } = chat.entries;
  const isOver = chat.run.value.name === 'over';
  // A run that goes on may have ended for a moment.
  const last = entries?.findLast(({ kind }) => kind !== 'saved' && (kind !== 'end' || isOver));
  const text = useMemo(() => (last ? textOf(last, isOver) : ''), [last, isOver]);
  if (entries) {
    old.current ??= text && last!.id;
    if (last?.id !== old.current) old.current = '';
  }
  return (
    <div class="spoken">
      <p role="status">{doing}</p>
      <div role="status">{text && last!.id !== old.current && <p key={last!.id}>{text}</p>}</div>
    </div>
  );
}

/** Empty as long as it isn't complete. */
function textOf(entry: Entry, isOver: boolean): string {
  if (entry.kind === 'end') return wordsOfEnd(entry);
  if (entry.kind !== 'answer' || !(isOver || isWholeAnswer(entry.message))) return '';
  const texts = entry.message.content.flatMap((block) => (block.type === 'text' ? block.text : []));
  return texts.map(plainTextOf).join('\n');
}
