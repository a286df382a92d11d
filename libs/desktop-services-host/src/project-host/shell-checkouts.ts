import { realpathSync } from 'node:fs';
import { liesWithin } from '@zorlen/filesystem/location';
import type { RunCheckout } from '../parts.ts';
import { DerivedMap } from './derived-map.ts';

/** One attempt of a turn. What a turn did is saved per attempt. */
export interface TurnKey {
  readonly chatId: string;
  readonly turnId: string;
  readonly runId: string;
  readonly attempt: number;
}

export interface HoldAnswer {
  readonly status: 'applied' | 'replayed' | 'refused';
  readonly code?: string;
  readonly message?: string;
}

/** Keeps turns from being saved while their commands still write. */
export interface TurnExecutions {
  hold(execution: { readonly key: TurnKey; readonly executionId: string }): Promise<HoldAnswer>;
  release(execution: { readonly key: TurnKey; readonly executionId: string }): Promise<HoldAnswer>;
  leases(): Promise<readonly (TurnKey & { readonly executionIds?: readonly string[] })[]>;
  /** The folder of the project's run checkouts. */
  readonly checkoutsDirectory: string;
}

/** Admits turns to the folders of their runs. */
export interface TurnPlacement {
  admit(admission: { readonly key: TurnKey }): Promise<{ readonly status: string }>;
}

/** How the commands of one run hold its files. */
export interface RunExecutions {
  hold(executionId: string): Promise<HoldAnswer>;
  release(executionId: string): Promise<HoldAnswer>;
}

export type ShellCheckout = Readonly<RunCheckout> & { readonly executions: RunExecutions };

export interface ShellCheckoutsOptions {
  readonly workspaceRoot: string;
  readonly checkouts: ReadonlyMap<string, RunCheckout>;
  readonly executions: TurnExecutions;
}

/** What a shell sees of a project's run checkouts: with each of them, the way to hold its files for a command. */
export function createShellCheckouts({
  workspaceRoot,
  checkouts,
  executions: turns,
}: ShellCheckoutsOptions) {
  const attempts = new Map<string, TurnKey>(); // by run id
  const heldUnder = new Map<string, TurnKey>(); // by execution id
  const views = new WeakMap<RunCheckout, ShellCheckout>();

  const executionsOf = (runId: string): RunExecutions => ({
    async hold(executionId) {
      const key = attempts.get(runId);
      if (!key) {
        return refused(
          'This run has no admitted turn attempt, so its files cannot be held for a command.',
        );
      }
      heldUnder.set(executionId, key);
      return turns.hold({ key, executionId });
    },
    async release(executionId) {
      const key = heldUnder.get(executionId) ?? attempts.get(runId);
      if (!key) {
        return refused('This run has no admitted turn attempt, so its hold cannot be found.');
      }
      const answer = await turns.release({ key, executionId });
      if (answer.status !== 'refused') heldUnder.delete(executionId);
      return answer;
    },
  });
  const viewOf = (runId: string, checkout: RunCheckout): ShellCheckout =>
    views.getOrInsertComputed(checkout, () =>
      Object.freeze({ ...checkout, executions: executionsOf(runId) }),
    );
  const view = new DerivedMap(() =>
    Array.from(checkouts, ([runId, checkout]) => [runId, viewOf(runId, checkout)] as const),
  );

  return {
    checkouts: Object.assign(view, {
      executions: {
        /** Whether the folder is the project's own, or lies among its run checkouts. */
        owns(root: string): boolean {
          const runs = realPathIfAny(turns.checkoutsDirectory);
          const isOfRun = runs !== undefined && root !== runs && liesWithin(root, runs);
          return root === realPathIfAny(workspaceRoot) || isOfRun;
        },
        /** Every execution that holds files, also since before a restart, with the way to let go of it. */
        async held(): Promise<Map<string, () => Promise<HoldAnswer>>> {
          const leases = await turns.leases();
          return new Map(
            leases.flatMap(({ chatId, turnId, runId, attempt, executionIds = [] }) => {
              const key = { chatId, turnId, runId, attempt };
              return executionIds.map(
                (executionId) => [executionId, () => turns.release({ key, executionId })] as const,
              );
            }),
          );
        },
      },
    }),
    /** The port, which now remembers the attempts that it admits. */
    placement: <Port extends TurnPlacement>(port: Port): Port => ({
      ...port,
      async admit(admission: { readonly key: TurnKey }) {
        const answer = await port.admit(admission);
        if (answer.status !== 'refused') attempts.set(admission.key.runId, admission.key);
        return answer;
      },
    }),
  };
}

function refused(message: string): HoldAnswer {
  return { status: 'refused', message };
}

function realPathIfAny(path: string): string | undefined {
  try {
    return realpathSync.native(path);
  } catch {
    return undefined;
  }
}
