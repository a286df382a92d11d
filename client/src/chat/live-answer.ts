import type { AnswerEvent, AssistantBlock, AssistantMessage } from '@zorlen/agent-host/contract';

/** The answer that the model is writing: its blocks, by their places. */
export interface LiveAnswer {
  readonly messageId: string;
  readonly runId: string;
  readonly blocks: readonly AssistantBlock[];
}

/** The answer after one more event. An event of another message begins that one. */
export function liveAnswerAfter(answer: LiveAnswer | undefined, event: AnswerEvent): LiveAnswer {
  const { messageId, runId, contentIndex } = event;
  const blocks = answer?.messageId === messageId ? [...answer.blocks] : [];
  const block = blockAfter(blocks[contentIndex], event);
  if (block) {
    // The page may have come after the first blocks.
    while (blocks.length < contentIndex) blocks.push({ type: 'text', text: '' });
    blocks[contentIndex] = block;
  }
  return { messageId, runId, blocks };
}

/** What is known of an answer that is in the log in part, or not at all. */
export function laidOver(
  stored: AssistantMessage | undefined,
  live: LiveAnswer,
): readonly AssistantBlock[] {
  const length = Math.max(stored?.content.length ?? 0, live.blocks.length);
  return Array.from({ length }, (_, index) => {
    const [before, now] = [stored?.content[index], live.blocks[index]];
    if (!before || !now) return (before ?? now)!;
    if (before.type === 'toolCall') return before; // it has the whole input
    return textOf(now).length > textOf(before).length ? now : before;
  });
}

function blockAfter(
  block: AssistantBlock | undefined,
  event: AnswerEvent,
): AssistantBlock | undefined {
  switch (event.type) {
    case 'text-delta':
      return { type: 'text', text: textOf(block) + event.delta };
    case 'thinking-delta':
      return { type: 'thinking', thinking: textOf(block) + event.delta };
    case 'text-end':
      return { type: 'text', text: event.content };
    case 'thinking-end':
      return { type: 'thinking', thinking: event.content };
    case 'tool-call-start':
      return { type: 'toolCall', id: event.toolCallId, name: event.toolName, arguments: {} };
    case 'tool-output-update':
      return block;
  }
}

function textOf(block: AssistantBlock | undefined): string {
  if (block?.type === 'text') return block.text;
  return block?.type === 'thinking' ? block.thinking : '';
}
