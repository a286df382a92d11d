/*
 * Swaps the content of an old tool result for a short marker text, and later knows such a result
 * by that text.
 */
import type { ToolResultMessage } from '@earendil-works/pi-ai';
import { clearedContent, isClearedContent } from '../contract/cleared-results.ts';
import { resultDetailsOf } from '../messages/conversion.ts';

/** What is kept of an old tool result: that there was one. */
export function clearedToolResult(result: ToolResultMessage, isForced: boolean): ToolResultMessage {
  const text = clearedContent(isForced);
  // The text goes into the details too, because isClearedToolResult looks for it there.
  return {
    ...result,
    content: [{ type: 'text', text }],
    details: { content: text, isError: result.isError, substituted: false },
  };
}

export function isClearedToolResult(result: ToolResultMessage): boolean {
  return isClearedContent(resultDetailsOf(result)?.content);
}
