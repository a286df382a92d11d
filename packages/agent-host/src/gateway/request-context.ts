import type {
  Api,
  AssistantMessage as LoopAnswer,
  Message as LoopMessage,
  Model,
  Tool,
} from '@earendil-works/pi-ai';
import { fitAttachmentBudget } from '../context/attachment-budget.ts';
import { trimToolResultContext } from '../context/result-trimming.ts';
import type { History } from '../contract/history.ts';
import type { AssistantMessage, ProviderMessage } from '../contract/messages.ts';
import { readPrefixStamp, type PrefixStamp } from '../contract/prefix-stamp.ts';
import { isToolCall } from '../contract/tool-calls.ts';
import { fromProviderMessage, isCheckpoint } from '../messages/conversion.ts';
import { MessageIdentities } from '../messages/identities.ts';
import type { ModelRequest } from './model-request.ts';

export interface RequestContext {
  readonly systemPrompt: string;
  readonly messages: LoopMessage[];
  readonly tools: Tool[];
}

export interface StampedContext {
  readonly context: RequestContext;
  /** One for each message: what the request of an answer began with. */
  readonly stamps: readonly (PrefixStamp | undefined)[];
  /** How many interrupted answers are sent with the calls that were answered. */
  readonly replayed: number;
  /** How many thoughts of other models aren't sent as such. */
  readonly dropped: number;
}

export interface BudgetedContext extends StampedContext {
  /** How many attachments had to give way. */
  readonly evicted: number;
}

export function gatewayContextFor(request: ModelRequest, model: Model<Api>): StampedContext {
  const stored = replayInterruptedCalls(request.messages);
  const identities = new MessageIdentities(); // of this call alone
  const messages: LoopMessage[] = [];
  const stamps: (PrefixStamp | undefined)[] = [];
  let dropped = 0;
  for (const message of stored) {
    const converted = fromProviderMessage(message, model, identities);
    if (!converted) continue;
    if (converted.role === 'assistant' && isOfOtherModel(converted, model)) {
      dropped += tellThoughts(converted);
    }
    messages.push(converted);
    stamps.push(
      message.role === 'assistant' ? readPrefixStamp(message.metadata?.prefix) : undefined,
    );
  }
  const tools = request.tools.map(({ name, description, inputSchema: parameters }) => {
    return { name, description, parameters };
  });
  const replayed = stored.filter((message, index) => message !== request.messages[index]).length;
  return {
    context: {
      systemPrompt: systemTextOf(request),
      messages: trimToolResultContext(messages, {
        allowImageBlocks: model.input.includes('image'),
      }),
      tools,
    },
    stamps,
    replayed,
    dropped,
  };
}

/** The context of a request, fitted to the attachments that it can hold. */
export function budgetedContextFor(request: ModelRequest, model: Model<Api>): BudgetedContext {
  const stamped = gatewayContextFor(request, model);
  const { context, omitted } = fitAttachmentBudget(
    stamped.context,
    request.documents,
    request.sentinels,
  );
  if (omitted > 0) {
    console.warn(
      `Qiv model gateway: ${omitted} older attachment(s) exceed this request's budget and were omitted.`,
    );
  }
  return { ...stamped, context, evicted: omitted };
}

/**
 * Providers' clients leave out answers that were cut off. One whose calls were answered must be sent, or the model
 * would not know what it has done: it is kept up to the last call that has a result.
 */
export function replayInterruptedCalls(history: History): History {
  return history.map((message, index) => {
    if (message.role !== 'assistant' || !Array.isArray(message.content)) return message;
    const { stopReason } = message.metadata ?? {};
    const isInterrupted =
      stopReason === 'aborted' || stopReason === 'error' || isCheckpoint(message);
    return isInterrupted ? settledPartOf(message, answeredAfter(history, index)) : message;
  });
}

/** The answered tools' names by call id, up to the next words of anyone. */
function answeredAfter(history: History, index: number): ReadonlyMap<string, string> {
  const answered = new Map<string, string>();
  for (let next = index + 1; next < history.length; next += 1) {
    const message: ProviderMessage = history[next]!;
    if (message.role === 'user' || message.role === 'assistant') break;
    if (message.role === 'tool-output') answered.set(message.toolCallId, message.toolName);
  }
  return answered;
}

function settledPartOf(
  message: AssistantMessage,
  answered: ReadonlyMap<string, string>,
): AssistantMessage {
  const isSettled = (block: { readonly type: string }) =>
    isToolCall(block) && answered.get(block.id) === block.name;
  const last = message.content.findLastIndex(isSettled);
  if (last < 0) return message;
  const content = message.content
    .slice(0, last + 1)
    .filter((block) => !isToolCall(block) || isSettled(block));
  return { ...message, content, metadata: { ...message.metadata, stopReason: 'toolUse' } };
}

function isOfOtherModel(answer: LoopAnswer, { api, provider, id }: Model<Api>): boolean {
  return answer.api !== api || answer.provider !== provider || answer.model !== id;
}

/** Only the model that had a thought can read it as one, so others get its words. Returns how many there were. */
function tellThoughts(answer: LoopAnswer): number {
  const before = answer.content;
  answer.content = before.flatMap((block): LoopAnswer['content'] => {
    if (block.type !== 'thinking') return [block];
    return block.redacted || block.thinking === '' ? [] : [{ type: 'text', text: block.thinking }];
  });
  return before.filter(({ type }) => type === 'thinking').length;
}

function systemTextOf({ systemPrompt, systemPromptBlocks = [] }: ModelRequest): string {
  return [systemPrompt, ...systemPromptBlocks.map(({ text }) => text)].filter(Boolean).join('\n\n');
}
