// Converts between the messages that a chat stores and those of the agent loop.

import type { AgentMessage } from '@earendil-works/pi-agent-core';
import type {
  Api,
  AssistantMessage as LoopAnswer,
  ImageContent,
  Message as LoopMessage,
  Model,
  TextContent,
  ToolResultMessage,
  Usage,
} from '@earendil-works/pi-ai';
import { normalizeToolInput } from '@zorlen/chat/contract';
import { isPlainRecord, type JsonObject, type JsonValue, type PlainRecord } from '@zorlen/core';
import type {
  AssistantBlock,
  AssistantMessage,
  AssistantMetadata,
  Diagnostic,
  ProviderMessage,
  ToolOutputMessage,
  UserBlock,
  UserMessage,
} from '../contract/messages.ts';
import { isToolCall } from '../contract/tool-calls.ts';
import { isOfOutsideAgent } from '../contract/whose-words.ts';
import type { MessageIdentities } from './identities.ts';
import { screenshotContent } from './screenshots.ts';

// The loop keeps an answer's diagnostics as they are, so these two bring along what belongs to its stored form.
const liveIdentity = 'qiv.live-identity';
const providerMetadata = 'qiv.provider-metadata';

/** Gives an answer the id under which it was shown while it came, and the facts of its call. */
export function markAnswer(
  answer: LoopAnswer,
  messageId: string,
  metadata: object | undefined,
): void {
  const marks = [
    { type: liveIdentity, messageId },
    ...(metadata ? [{ type: providerMetadata, metadata }] : []),
  ];
  answer.diagnostics = [...(answer.diagnostics ?? []), ...marks] as never;
}

/** The marks of answers that are still being written stand in `streamState`. */
export const checkpointMark = { kind: 'stream-checkpoint', streamState: 'checkpoint' } as const;

export function isCheckpoint({ metadata }: ProviderMessage): boolean {
  return metadata?.qivInternal?.streamState === checkpointMark.streamState;
}

/** What the loop keeps with a tool result: the result as the tool gave it. */
export interface ResultDetails {
  readonly content: JsonValue;
  readonly isError: boolean;
  readonly substituted: boolean;
  readonly approval?: { readonly interruptId: string };
}

export function toProviderMessage(
  message: AgentMessage,
  identities: MessageIdentities,
): ProviderMessage {
  switch (message.role) {
    case 'user':
      return {
        id: identities.id(message),
        role: 'user',
        content: toJson(message.content) as string | readonly UserBlock[],
        metadata: { ...identities.metadata(message), timestamp: message.timestamp },
      };
    case 'assistant':
      return toAssistantMessage(message, identities);
    case 'toolResult':
      return toToolOutput(message, identities);
    default:
      throw new TypeError(`A message of the role "${message.role}" can't be stored.`);
  }
}

function toAssistantMessage(message: LoopAnswer, identities: MessageIdentities): AssistantMessage {
  const diagnostics = (message.diagnostics ?? []) as unknown as readonly Diagnostic[];
  const live = diagnostics.find(({ type }) => type === liveIdentity)?.messageId;
  if (typeof live === 'string') identities.set(message, live);
  const provided = diagnostics.find(({ type }) => type === providerMetadata)?.metadata;
  const others = diagnostics.filter(
    ({ type }) => type !== liveIdentity && type !== providerMetadata,
  );
  const { api, provider, model, responseModel, responseId } = message;
  const { usage, stopReason, errorMessage, timestamp } = message;
  const metadata = {
    ...(provided as object | undefined),
    ...identities.metadata(message),
    api,
    provider,
    model,
    responseModel,
    responseId,
    diagnostics: others.length > 0 ? others : undefined,
    usage,
    stopReason: stopReason === 'pending' ? undefined : stopReason, // it is still being written
    errorMessage,
    timestamp,
  };
  const content = (toJson(message.content) as unknown as AssistantBlock[]).map((block) => {
    if (!isToolCall(block)) return block;
    return { ...block, arguments: normalizeToolInput(block.name, block.arguments) as JsonObject };
  });
  return {
    id: identities.id(message),
    role: 'assistant',
    content,
    metadata: toJson(metadata) as AssistantMetadata,
  };
}

function toToolOutput(
  message: ToolResultMessage,
  identities: MessageIdentities,
): ToolOutputMessage {
  const { toolCallId, toolName, isError, timestamp } = message;
  const details = resultDetailsOf(message);
  return {
    id: identities.id(message),
    role: 'tool-output',
    toolCallId,
    toolName,
    content: toJson(details ? details.content : message.content),
    isError,
    metadata: {
      timestamp,
      ...(details && { substituted: details.substituted }),
      ...(details?.approval && { approval: { interruptId: details.approval.interruptId } }),
    },
  };
}

/** Returns what we keep with a result. Nothing when the loop itself made it, such as for arguments that don't fit. */
export function resultDetailsOf({ details }: ToolResultMessage): ResultDetails | undefined {
  const isOurs = isPlainRecord(details) && Object.hasOwn(details, 'content');
  return isOurs ? (details as unknown as ResultDetails) : undefined;
}

/**
 * Returns a stored message as the loop has it. Nothing for tool inputs: the loop finds them in the calls of the answer.
 * Of outside agents, whose tools the model doesn't have, only the words are left.
 */
export function fromProviderMessage(
  message: ProviderMessage,
  model: Pick<Model<Api>, 'api' | 'provider' | 'id'>,
  identities: MessageIdentities,
): LoopMessage | undefined {
  const converted = convert(message, model);
  if (converted) identities.set(converted, message.id, message.metadata);
  return converted;
}

type CurrentModel = Parameters<typeof fromProviderMessage>[1];

function convert(message: ProviderMessage, model: CurrentModel): LoopMessage | undefined {
  switch (message.role) {
    case 'tool-input':
      return undefined;
    case 'user':
      return {
        role: 'user',
        content: typeof message.content === 'string' ? message.content : blocksOf(message),
        timestamp: timestampOf(message),
      };
    case 'assistant':
      return isOfOutsideAgent(message) ? wordsOf(message, model) : toAnswer(message, model);
    case 'tool-output':
      return isOfOutsideAgent(message) ? undefined : toToolResult(message);
  }
}

function wordsOf(message: AssistantMessage, model: CurrentModel): LoopAnswer | undefined {
  const content = message.content.filter(({ type }) => type === 'text');
  const metadata = { timestamp: timestampOf(message) };
  return content.length > 0 ? toAnswer({ ...message, content, metadata }, model) : undefined;
}

/** Attachments that are only named have been read back by now, or there is nothing of them to show. */
function blocksOf({ content }: UserMessage): (TextContent | ImageContent)[] {
  const blocks = content as readonly UserBlock[];
  return blocks.flatMap((block): (TextContent | ImageContent)[] =>
    block.type === 'text' || block.type === 'image' ? [{ ...block }] : [],
  );
}

function toAnswer(message: AssistantMessage, model: CurrentModel): LoopAnswer {
  const { metadata = {} } = message;
  const { api, provider, model: modelId, responseModel, responseId, reasoningLevel } = metadata;
  const { diagnostics, usage, stopReason, errorMessage } = metadata;
  return {
    role: 'assistant',
    content: message.content.map((block) => ({ ...block })) as LoopAnswer['content'],
    api: apiOf(metadata, model) ?? api ?? model.api,
    provider: provider ?? model.provider,
    model: modelId ?? model.id,
    ...(responseModel !== undefined && { responseModel }),
    ...(responseId !== undefined && { responseId }),
    ...(reasoningLevel !== undefined && { providerThinkingLevel: reasoningLevel }),
    ...(Array.isArray(diagnostics) && { diagnostics }),
    usage: isUsage(usage) ? usage : noUsage(),
    // A checkpoint that nothing replaced is what a kill left of an answer.
    stopReason: (stopReason ??
      (isCheckpoint(message) ? 'aborted' : 'stop')) as LoopAnswer['stopReason'],
    ...(errorMessage !== undefined && { errorMessage }),
    timestamp: timestampOf(message),
  };
}

/** Answers of one provider that came by another wire form are sent back by the form that it has now. */
function apiOf({ api, provider }: AssistantMetadata, model: CurrentModel): Api | undefined {
  const isMoved =
    provider === 'anthropic' && api === 'openai-completions' && model.provider === 'anthropic';
  return isMoved ? model.api : undefined;
}

function toToolResult(message: ToolOutputMessage): ToolResultMessage {
  const { toolCallId, toolName, content, isError = false, metadata } = message;
  const substituted = metadata?.substituted === true;
  return {
    role: 'toolResult',
    toolCallId,
    toolName,
    content: toolContent(content),
    details: { content, isError, substituted } as never,
    isError,
    timestamp: timestampOf(message),
  };
}

/** What the model reads of a tool's result. */
export function toolContent(content: JsonValue): (TextContent | ImageContent)[] {
  if (isLoopContent(content)) return content;
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  return screenshotContent(content) ?? [{ type: 'text', text }];
}

/** Whether the content is a result of the loop's own. These are stored as they are. */
function isLoopContent(content: unknown): content is (TextContent | ImageContent)[] {
  const isBlock = (block: unknown) =>
    isPlainRecord(block) &&
    ((block.type === 'text' && typeof block.text === 'string') ||
      (block.type === 'image' && typeof block.data === 'string'));
  return Array.isArray(content) && content.length > 0 && content.every(isBlock);
}

export function noUsage(): Usage {
  const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 };
  return { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, totalTokens: 0, cost };
}

function isUsage(value: unknown): value is Usage {
  const holdsNumbers = (record: unknown, names: readonly string[]) =>
    isPlainRecord(record) && names.every((name) => typeof record[name] === 'number');
  const counts = ['input', 'output', 'cacheRead', 'cacheWrite'];
  return (
    holdsNumbers(value, [...counts, 'totalTokens']) &&
    holdsNumbers((value as PlainRecord).cost, [...counts, 'total'])
  );
}

function timestampOf({ metadata }: ProviderMessage): number {
  return typeof metadata?.timestamp === 'number' ? metadata.timestamp : 0;
}

function toJson(value: unknown): JsonValue {
  return JSON.parse(JSON.stringify(value)) as JsonValue;
}
