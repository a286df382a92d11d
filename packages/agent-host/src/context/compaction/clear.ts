/*
 * Chooses which tool results to clear, then builds a new message list with markers in their place,
 * leaving the given list as it was. The pairs of original and replacement let the caller count the
 * tokens saved and record each change.
 */
import type { ToolResultMessage } from '@earendil-works/pi-ai';
import { agentToolNamed } from '@zorlen/chat/contract';
import { clearedToolResult, isClearedToolResult } from '../cleared-results.ts';
import type { ShownMessage } from './shown-message.ts';

const recentToolResultsToKeep = 12;

export interface ClearedResult {
  readonly original: ShownMessage;
  readonly replacement: ToolResultMessage;
}

/** Clears all but the newest results, and of the others those that are forced. */
export function clearOldToolResults(
  messages: readonly ShownMessage[],
  forced: ReadonlySet<ShownMessage> = new Set(),
): { readonly messages: readonly ShownMessage[]; readonly cleared: readonly ClearedResult[] } {
  const candidates = messages.filter((shown) => {
    const { message } = shown;
    // Results cleared earlier drop out here, so they take none of the kept places and aren't
    // cleared twice, even when forced.
    if (message.role !== 'toolResult' || isClearedToolResult(message)) return false;
    const holdsImage = message.content.some(({ type }) => type === 'image');
    const isCompactable = agentToolNamed(message.toolName)?.oldResults === 'cleared' && !holdsImage;
    // Forcing overrides both the tool's own setting and the exception for images.
    return forced.has(shown) || isCompactable;
  });
  // Of 15 unforced candidates the first 3 go; with 12 or fewer the slice is empty.
  const old = candidates.filter((shown) => !forced.has(shown)).slice(0, -recentToolResultsToKeep);
  const selected = new Set([...old, ...candidates.filter((shown) => forced.has(shown))]);
  const cleared: ClearedResult[] = [];
  const after = messages.map((shown) => {
    if (!selected.has(shown)) return shown;
    const original = shown.message as ToolResultMessage;
    const replacement = clearedToolResult(original, forced.has(shown));
    cleared.push({ original: shown, replacement });
    // Any attachmentTokens of the old message are left behind, as they weighed content that is
    // gone.
    return { stored: shown.stored, message: replacement };
  });
  return { messages: after, cleared };
}
