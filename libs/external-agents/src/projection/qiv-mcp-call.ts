// Agents call the application's own tools over MCP. Each tells of it in another way.

import { agentToolNamed } from '@zorlen/chat/contract';
import { isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import type { CallUpdate, Dialect, ServedCall } from '../dialects/dialect.ts';

export interface QivMcpCall {
  readonly toolName: string;
  readonly arguments?: JsonObject;
}

/** What an update tells of a call, in the form in which the chat keeps it. */
export interface CallFacts extends JsonObject {
  /** The agent's own id of the call. */
  readonly toolCallId: string;
}

/** The update's call in that form, or undefined for calls of other tools. */
export function normalizedQivMcpCall(
  update: CallUpdate,
  serverName: string | undefined,
  dialect: Pick<Dialect, 'servedCall'>,
): QivMcpCall | undefined {
  if (serverName === undefined) return undefined;
  const call = dialect.servedCall?.(update, serverName) ?? plainCallIn(update, serverName);
  const tool = typeof call?.toolName === 'string' ? agentToolNamed(call.toolName) : undefined;
  if (!call || !tool) return undefined;
  const { name: toolName, input } = tool;
  const checked = input.safeParse(call.arguments ?? {});
  if (checked.success) return { toolName, arguments: checked.data as JsonObject };
  return call.isEarly ? { toolName } : undefined;
}

function plainCallIn({ rawInput, _meta }: CallUpdate, serverName: string): ServedCall | undefined {
  const { server, tool, arguments: given } = isPlainRecord(rawInput) ? rawInput : {};
  const isCall = server === serverName && _meta?.['is_mcp_tool_call'] === true;
  return isCall ? { toolName: tool, arguments: given } : undefined;
}

export interface McpResult {
  readonly content: JsonValue;
  readonly isError: boolean;
}

/** The result as the tool itself answered, without the envelopes that the protocol and the agent put around it. */
export function mcpResult(output: unknown, failed = false): McpResult | undefined {
  const inner = [output, ...(isPlainRecord(output) ? Object.values(output) : [])]
    .filter(isPlainRecord)
    .find((value) => isPlainRecord(value.structuredContent) || Array.isArray(value.content));
  const isError = failed || inner?.isError === true;
  if (isPlainRecord(inner?.structuredContent)) {
    return { content: inner.structuredContent as JsonObject, isError };
  }
  const blocks = Array.isArray(output) ? output : inner?.content;
  if (!Array.isArray(blocks)) {
    return typeof output === 'string' ? { content: parsedOr(output), isError } : undefined;
  }
  const texts = blocks.flatMap((block) =>
    isPlainRecord(block) && typeof block.text === 'string' ? block.text : [],
  );
  return { content: parsedOr(texts.at(-1) ?? ''), isError };
}

function parsedOr(text: string): JsonValue {
  try {
    return JSON.parse(text) as JsonValue;
  } catch {
    return text;
  }
}

/** The facts without the images that the result holds anyway. */
export function withoutDuplicateMcpContent(
  facts: CallFacts,
  call: QivMcpCall | undefined,
  rawOutput?: unknown,
): CallFacts {
  if (!call) return facts;
  const { content, ...rest } = facts;
  if (!Array.isArray(content)) return { ...facts, nativeName: call.toolName };
  const result =
    rawOutput === undefined ? undefined : mcpResult(rawOutput, facts.status === 'failed');
  const images =
    result && !result.isError && isPlainRecord(result.content) ? result.content.images : undefined;
  const known = new Set(
    (Array.isArray(images) ? images : []).flatMap((image) =>
      isPlainRecord(image) && typeof image.dataUrl === 'string' ? image.dataUrl : [],
    ),
  );
  const isDropped = (item: JsonValue): boolean => {
    const block = isPlainRecord(item) && isPlainRecord(item.content) ? item.content : item;
    if (!isPlainRecord(block)) return false;
    const { type, mimeType, data } = block;
    if (rawOutput === undefined && call.toolName === 'screenshot') {
      return type === 'image' || type === 'audio';
    }
    return type === 'image' && known.has(`data:${String(mimeType)};base64,${String(data)}`);
  };
  const kept = content.filter((item) => !isDropped(item));
  return {
    ...rest,
    nativeName: call.toolName,
    ...(kept.length > 0 && { content: kept }),
  } as CallFacts;
}
