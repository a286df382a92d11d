// Agents call the application's own tools over MCP. Each tells of it in another way.

import { agentTools } from '@zorlen/chat/contract';
import { isPlainRecord, type JsonObject, type JsonValue, type PlainRecord } from '@zorlen/core';

export interface QivMcpCall {
  readonly toolName: string;
  readonly arguments?: JsonObject;
  readonly grokServerName?: string;
  readonly claude?: true;
}

/** What an update tells of a call, in the form in which the chat keeps it. */
export interface CallFacts extends JsonObject {
  /** The agent's own id of the call. */
  readonly toolCallId: string;
}

interface CallUpdate {
  readonly rawInput?: unknown;
  readonly _meta?: PlainRecord | null;
}

const grokToolDescriptor = 'x.ai/tool';

/** The update's call in that form, or undefined for calls of other tools. */
export function normalizedQivMcpCall(
  { rawInput, _meta }: CallUpdate,
  serverName: string | undefined,
  agentId: string,
): QivMcpCall | undefined {
  if (serverName === undefined) return undefined;
  const input = isPlainRecord(rawInput) ? rawInput : {};
  const meta = _meta ?? {};
  const descriptor = meta[grokToolDescriptor];
  if (
    agentId === 'grok' &&
    isPlainRecord(descriptor) &&
    descriptor.name === 'use_tool' &&
    descriptor.namespace === 'grok_build'
  ) {
    const toolName = nameAfter(`${serverName}__`, input.tool_name);
    const given = checkedArguments(toolName, input.tool_input);
    return given && { toolName: toolName!, arguments: given, grokServerName: serverName };
  }
  const claude = isPlainRecord(meta.claudeCode) ? meta.claudeCode.toolName : undefined;
  if (agentId === 'claude' && claude !== undefined) {
    const toolName = nameAfter(`mcp__${serverName}__`, claude);
    if (toolName === undefined || !toolNamed(toolName)) return undefined;
    const given = checkedArguments(toolName, input);
    return { toolName, ...(given && { arguments: given }), claude: true };
  }
  if (input.server !== serverName || meta.is_mcp_tool_call !== true) return undefined;
  const given = checkedArguments(input.tool, input.arguments);
  return given && { toolName: input.tool as string, arguments: given };
}

function nameAfter(prefix: string, name: unknown): string | undefined {
  return typeof name === 'string' && name.startsWith(prefix)
    ? name.slice(prefix.length)
    : undefined;
}

function toolNamed(name: unknown) {
  return agentTools.find((tool) => tool.name === name);
}

function checkedArguments(toolName: unknown, given: unknown): JsonObject | undefined {
  const checked = toolNamed(toolName)?.input.safeParse(given ?? {});
  return checked?.success ? (checked.data as JsonObject) : undefined;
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
