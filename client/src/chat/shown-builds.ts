import type { ToolOutputMessage } from '@zorlen/agent-host/contract';
import { toolNames } from '@zorlen/chat/contract';
import { outcomeOf } from './call-outcome.ts';
import { wordsOfCall } from './tool-words.ts';
import type { Entry } from './transcript.ts';

interface Build {
  readonly callId: string;
  readonly path: string;
}

/**
 * The calls from which the person can go to the model that they built: the last one of each turn that is over, less what the
 * agent made to try something, and has deleted. What was made or deleted on another branch than that of the project's folder
 * doesn't touch its files.
 */
export function shownBuilds(
  entries: readonly Entry[],
  results: ReadonlyMap<string, ToolOutputMessage>,
  { isRunning, branch }: { readonly isRunning: boolean; readonly branch: string | undefined },
): ReadonlySet<string> {
  let shown: readonly Build[] = [];
  let before = shown; // the turn
  let builds: readonly Build[] = []; // of the turn
  const endTurn = () => {
    shown = [...shown, ...builds.slice(-1)];
    builds = [];
    before = shown;
  };
  for (const entry of entries) {
    if (entry.kind === 'words') endTurn();
    if (entry.kind === 'saved' && (entry.branch ?? branch) !== branch)
      [shown, builds] = [before, []];
    if (entry.kind !== 'answer') continue;
    for (const block of entry.message.content) {
      if (block.type !== 'toolCall') continue;
      const isBuild = block.name === toolNames.evaluateModel;
      if (!isBuild && block.name !== toolNames.deleteFile) continue;
      if (outcomeOf(results.get(block.id), false).state !== 'done') continue;
      const path = wordsOfCall(block.name, block.arguments).object.replace(/^\.?\//, '');
      const isLeft = (build: Build) => build.path !== path;
      if (isBuild) builds = [...builds, { callId: block.id, path }];
      else [shown, builds] = [shown.filter(isLeft), builds.filter(isLeft)];
    }
  }
  if (!isRunning) endTurn();
  return new Set(shown.map(({ callId }) => callId));
}
