import {
  normalizeToolInput,
  toolNames,
  type ToolRegistry,
  type ToolResult,
} from '@zorlen/chat/contract';
import { isPlainRecord, type JsonValue } from '@zorlen/core';
import type { History } from '../contract/history.ts';

const markerBeginning = '[File unchanged';

/**
 * Points to an earlier read where the same part of a file was read again and is the same. The text would be paid for
 * with every further call.
 */
export function withReadDedup(tools: ToolRegistry, history: () => Promise<History>): ToolRegistry {
  return {
    ...tools,
    async invoke(invocation) {
      const result = await tools.invoke(invocation);
      const { toolName, input } = invocation;
      const key = readKeyOf(input);
      const text = result.isError ? undefined : bodyTextOf(result.content);
      const isRead = toolName === toolNames.readFile && key !== undefined && text !== undefined;
      if (!isRead || text.startsWith(markerBeginning)) return result;
      const earlier = earlierRead(await history(), key, text);
      return earlier === undefined ? result : unchanged(result, earlier);
    },
  };
}

/** The id of the last call that read the same text. */
function earlierRead(history: History, key: string, text: string): string | undefined {
  const keys = new Map<string, string | undefined>();
  for (const message of history) {
    if (message.role !== 'tool-input' || message.toolName !== toolNames.readFile) continue;
    keys.set(message.toolCallId, readKeyOf(message.content));
  }
  const found = history.findLast(
    (message) =>
      message.role === 'tool-output' &&
      message.toolName === toolNames.readFile &&
      !message.isError &&
      keys.get(message.toolCallId) === key &&
      bodyTextOf(message.content) === text,
  );
  return found && 'toolCallId' in found ? found.toolCallId : undefined;
}

/** Which file is read, and which part of it. */
function readKeyOf(input: JsonValue): string | undefined {
  const read = normalizeToolInput(toolNames.readFile, input);
  if (!isPlainRecord(read) || typeof read.targetFile !== 'string') return undefined;
  return JSON.stringify([read.targetFile, read.offset ?? 1, read.limit ?? null]);
}

function bodyTextOf(content: JsonValue): string | undefined {
  return isPlainRecord(content) && typeof content.content === 'string'
    ? content.content
    : undefined;
}

function unchanged(result: ToolResult, toolCallId: string): ToolResult {
  // The agent may have changed the file since, and the person taken that back.
  const marker = `${markerBeginning} from what your call ${toolCallId} returned: it has exactly that text now, whatever was changed in between.]`;
  return { ...result, content: { ...(result.content as object), content: marker } };
}
