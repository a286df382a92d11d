import type { History } from './history.ts';
import type { ProviderMessage, ToolCallBlock } from './messages.ts';

export interface CallName {
  readonly toolCallId: string;
  readonly toolName: string;
}

/** The tool calls of an answer, in its order. */
export function callsOf(message: ProviderMessage): CallName[] {
  if (message.role !== 'assistant') return [];
  const calls = message.content.filter(isToolCall);
  return calls.map(({ id, name }) => ({ toolCallId: id, toolName: name }));
}

/** Whether the model has said or called anything in the answer. Its thoughts are neither. */
export function holdsAnswer(message: ProviderMessage): boolean {
  if (message.role !== 'assistant') return false;
  return message.content.some(
    (block) => block.type === 'toolCall' || (block.type === 'text' && /\S/.test(`${block.text}`)),
  );
}

/** The ids of the calls that nothing in the history answers. */
export function openToolCalls(history: History): ReadonlySet<string> {
  const open = new Set<string>();
  for (const message of history) addCalls(open, message);
  return open;
}

/** The open calls after one more message. */
export function openAfter(
  open: ReadonlySet<string>,
  message: ProviderMessage,
): ReadonlySet<string> {
  const after = new Set(open);
  addCalls(after, message);
  return after;
}

export function isToolCall(block: { readonly type: string }): block is ToolCallBlock {
  const { id, name } = block as Partial<ToolCallBlock>;
  return block.type === 'toolCall' && typeof id === 'string' && typeof name === 'string';
}

function addCalls(open: Set<string>, message: ProviderMessage): void {
  if (message.role === 'tool-output') open.delete(message.toolCallId);
  for (const { toolCallId } of callsOf(message)) open.add(toolCallId);
}
