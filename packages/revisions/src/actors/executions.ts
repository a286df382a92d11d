// The commands of agents that may still write into a checkout. As long as one does, its turn isn't saved.

import { createKeyedQueue, createSerialQueue, isAtOrBelow, messageOf } from '@zorlen/core';
import type { TurnKey } from '@zorlen/types';
import type { LeaseRecord } from '../records/lease.ts';
import { attemptIdOf } from '../workflows/turn-keys.ts';
import type { EndStep } from './agent-steps.ts';
import type { Leases } from './leases.ts';
import type { MovedFiles } from './persons-edits.ts';
import type { RunMarks } from './run-marks.ts';

export interface ExecutionAnswer {
  readonly status: 'applied' | 'replayed' | 'refused';
  readonly code?: string;
  readonly message?: string;
}

interface Execution {
  readonly key: TurnKey;
  readonly executionId: string;
}

export interface TurnExecutions {
  hold(execution: Execution): Promise<ExecutionAnswer>;
  release(execution: Execution): Promise<ExecutionAnswer>;
  /** From "closed" on, the attempt starts no further command. */
  close(key: TurnKey): Promise<'held' | 'closed' | 'unavailable'>;
  leases(): Promise<readonly LeaseRecord[]>;
  readonly checkoutsDirectory: string;
}

export interface NotedSteps {
  /** Notes in the lease which files or folders a tool is about to change. Without paths, that may be any file. */
  noteStep(key: TurnKey, paths?: readonly string[]): Promise<void>;
  /** Files that an agent has changed stay its own where the person gives them another name. */
  noteMove(checkoutId: string, move: MovedFiles): Promise<void>;
}

export function createTurnExecutions(
  leases: Leases,
  marks: Pick<RunMarks, 'isFree'>,
  checkoutsDirectory: string,
  /** Saves what the person has changed by now, and tells it from what a command does. */
  beginStep: (checkoutId: string) => Promise<EndStep>,
): TurnExecutions & NotedSteps {
  const sectionOf = createKeyedQueue();
  /** One after the other, since a file may be renamed twice. */
  const notingMoves = createSerialQueue();
  const closing = new Set<string>();
  const steps = new Map<string, EndStep>();
  /** What the leases have of their attempts' steps. */
  const noted = new Map<string, Set<string | undefined>>();

  const leaseOf = async ({ chatId, turnId, runId, attempt }: TurnKey) => {
    const lease = (await leases.readLeases()).find((one) => one.runId === runId);
    const isSame = lease?.chatId === chatId && lease.turnId === turnId && lease.attempt === attempt;
    return isSame ? lease : undefined;
  };

  const endStep = async (executionId: string): Promise<void> => {
    const end = steps.get(executionId);
    steps.delete(executionId);
    await end?.();
  };

  /** The person may have renamed a file right before an agent ends, which is to be saved with it. */
  const afterMoves: typeof sectionOf = async (runId, task) => {
    await notingMoves(() => undefined);
    return sectionOf(runId, task);
  };

  const change = ({ key, executionId }: Execution, isHold: boolean): Promise<ExecutionAnswer> =>
    afterMoves(key.runId, async () => {
      try {
        if (isHold && closing.has(attemptIdOf(key))) {
          return refused('REVISIONS_BUSY', 'This turn is closing; no command can start.');
        }
        const lease = await leaseOf(key);
        if (!lease || executionId === '') {
          return refused('TURN_UNKNOWN', 'That run attempt is no longer current.');
        }
        if (!(await marks.isFree(lease.holder))) {
          return refused('REVISIONS_BUSY', 'Another session still owns this run.');
        }
        const { executionIds = [] } = lease;
        if (executionIds.includes(executionId) === isHold) return { status: 'replayed' };
        const next = isHold
          ? [...executionIds, executionId]
          : executionIds.filter((id) => id !== executionId);
        if (isHold) steps.set(executionId, await beginStep(lease.checkoutId));
        await leases.writeLease({ ...lease, executionIds: next, isWide: true });
        if (!isHold) await endStep(executionId);
        return { status: 'applied' };
      } catch (error) {
        if (isHold) await endStep(executionId);
        return refused('REVISIONS_UNAVAILABLE', messageOf(error));
      }
    });

  const noteStep: NotedSteps['noteStep'] = async (key, paths) => {
    const known = noted.getOrInsertComputed(attemptIdOf(key), () => new Set());
    const news = (paths ?? [undefined]).filter((path) => !known.has(path));
    if (news.length === 0) return;
    await sectionOf(key.runId, async () => {
      // Another maker's agent may tell of an edit late. Written again, a retired lease would keep all from being saved.
      const lease = closing.has(attemptIdOf(key)) ? undefined : await leaseOf(key);
      if (!lease) return;
      const all = [...new Set([...(lease.paths ?? []), ...(paths ?? [])])];
      await leases.writeLease({ ...lease, paths: all, ...(!paths && { isWide: true }) });
      for (const path of news) known.add(path);
    }).catch(() => undefined); // the file may go into another agent's revision, and the tool works
  };

  return {
    checkoutsDirectory,
    leases: () => leases.readLeases(),
    hold: (execution) => change(execution, true),
    release: (execution) => change(execution, false),
    noteStep,
    noteMove: (checkoutId, { from, to }) =>
      notingMoves(async () => {
        for (const lease of await leases.readLeases().catch(() => [])) {
          const own = lease.checkoutId === checkoutId ? (lease.paths ?? []) : [];
          const moved = own.filter((path) => isAtOrBelow(path, from));
          if (moved.length > 0)
            await noteStep(
              lease,
              moved.map((path) => to + path.slice(from.length)),
            );
        }
      }),
    // In the section of the run, so that a hold is either written before or refused.
    close: (key) =>
      afterMoves(key.runId, async () => {
        try {
          if ((await leaseOf(key))?.executionIds?.length) return 'held';
          closing.add(attemptIdOf(key));
          noted.delete(attemptIdOf(key));
          return 'closed';
        } catch {
          return 'unavailable';
        }
      }),
  };
}

function refused(code: string, message: string): ExecutionAnswer {
  return { status: 'refused', code, message };
}
