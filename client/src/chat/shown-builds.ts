import type { ToolOutputMessage } from '@zorlen/agent-host/contract';
import { toolNames } from '@zorlen/chat/contract';
import { outcomeOf } from './call-outcome.ts';
import type { Entry } from './transcript.ts';

/**
 * The calls from which the person can go to the model that they built: the last one of each turn that is over. What was made
 * on another branch than that of the project's folder isn't among its files.
 */
export function shownBuilds(
  entries: readonly Entry[],
  results: ReadonlyMap<string, ToolOutputMessage>,
  { isRunning, branch }: { readonly isRunning: boolean; readonly branch: string | undefined },
): ReadonlySet<string> {
  const shown = new Set<string>();
  let last: string | undefined;
  const endTurn = () => {
    if (last !== undefined) shown.add(last);
    last = undefined;
  };
  for (const entry of entries) {
    if (entry.kind === 'words') endTurn();
    if (entry.kind === 'saved' && (entry.branch ?? branch) !== branch) last = undefined;
    if (entry.kind !== 'answer') continue;
    for (const block of entry.message.content) {
      if (block.type !== 'toolCall' || block.name !== toolNames.evaluateModel) continue;
      if (outcomeOf(results.get(block.id), false).state === 'done') last = block.id;
    }
  }
  if (!isRunning) endTurn();
  return shown;
}
