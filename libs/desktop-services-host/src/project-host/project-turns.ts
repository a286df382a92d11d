import type { TurnSessions, TurnWorkplaces } from '@zorlen/revisions';
import type { TurnPlacementPort } from '@zorlen/types';
import type { RunCheckout } from '../parts.ts';
import { createShellCheckouts } from './shell-checkouts.ts';

/** What one turn works with. It is disposed when the turn leaves its files. */
export interface TurnTools {
  dispose(): void;
}

/** Opens what a turn works with. Nothing: it works with what all turns share. */
export type OpenTurnTools = (
  place: Pick<Parameters<TurnWorkplaces<unknown>['open']>[0], 'key' | 'view'>,
) => TurnTools | undefined;

export interface ProjectTurns {
  placement(openTools: OpenTurnTools): TurnPlacementPort;
  /** The folders of the runs, with the way to hold their files for commands. */
  readonly checkouts: ReturnType<typeof createShellCheckouts>['checkouts'];
}

/** Notes where the runs of a project work, as long as they hold their files. */
export function openProjectTurns({
  workspaceRoot,
  checkouts,
  turns,
}: {
  readonly workspaceRoot: string;
  readonly checkouts: Map<string, RunCheckout>;
  readonly turns: Pick<TurnSessions, 'placement' | 'executions'>;
}): ProjectTurns {
  const shell = createShellCheckouts({ workspaceRoot, checkouts, executions: turns.executions });
  return {
    checkouts: shell.checkouts,
    placement: (openTools) =>
      shell.placement(
        turns.placement({
          open({ key, mode, root, branch, view }) {
            checkouts.set(key.runId, { mode, cwd: root, ...(branch !== undefined && { branch }) });
            return openTools({ key, view });
          },
          leave({ runId }, tools: TurnTools | undefined) {
            checkouts.delete(runId);
            tools?.dispose();
          },
        }),
      ),
  };
}
