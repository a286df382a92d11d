import type { ToolResultMessage } from '@earendil-works/pi-ai';
import { isPlainRecord } from '@zorlen/core';

const clearedText =
  '[The result of this call was cleared to make room. Call the tool again if you need it.]';
const forcedText =
  '[The result of this call was too large and was cleared. Ask for a smaller part of it.]';

/** What is kept of an old tool result: that there was one. */
export function clearedToolResult(result: ToolResultMessage, isForced: boolean): ToolResultMessage {
  const text = isForced ? forcedText : clearedText;
  return {
    ...result,
    content: [{ type: 'text', text }],
    details: { content: text, isError: result.isError, substituted: false },
  };
}

export function isClearedToolResult({ details }: ToolResultMessage): boolean {
  const content = isPlainRecord(details) ? details.content : undefined;
  return content === clearedText || content === forcedText;
}
