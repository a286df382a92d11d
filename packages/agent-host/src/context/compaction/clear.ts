import type { ToolResultMessage } from '@earendil-works/pi-ai';
import { toolNames } from '@zorlen/chat/contract';
import { clearedToolResult, isClearedToolResult } from '../cleared-results.ts';
import type { ShownMessage } from './shown-message.ts';

/** The model can have these results again by calling once more. */
const compactableTools: ReadonlySet<string> = new Set([
  toolNames.readFile,
  toolNames.listDirectory,
  toolNames.globSearch,
  toolNames.grep,
  toolNames.evaluateModel,
  toolNames.testModel,
  toolNames.getParameters,
  toolNames.history,
  toolNames.shell,
  toolNames.webSearch,
  toolNames.webBrowser,
]);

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
    if (message.role !== 'toolResult' || isClearedToolResult(message)) return false;
    const holdsImage = message.content.some(({ type }) => type === 'image');
    return forced.has(shown) || (compactableTools.has(message.toolName) && !holdsImage);
  });
  const old = candidates.filter((shown) => !forced.has(shown)).slice(0, -recentToolResultsToKeep);
  const selected = new Set([...old, ...candidates.filter((shown) => forced.has(shown))]);
  const cleared: ClearedResult[] = [];
  const after = messages.map((shown) => {
    if (!selected.has(shown)) return shown;
    const original = shown.message as ToolResultMessage;
    const replacement = clearedToolResult(original, forced.has(shown));
    cleared.push({ original: shown, replacement });
    return { ...shown, message: replacement };
  });
  return { messages: after, cleared };
}
