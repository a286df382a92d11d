import {
  ownedProcesses,
  readProcessTable,
  terminateOwnedProcesses,
  trackDescendants,
  type ReadProcessTable,
} from '@zorlen/contained-processes';
import { messageOf, onAbort } from '@zorlen/core';
import type { ShellExit, ShellLaunch } from '../contract.ts';
import type { LaunchSupervisor } from '../supervisor/client.ts';

/** A launch that waits at its barrier, or runs. */
export interface StartedProgram {
  /** The id of its first process, or -1 when the system started none. */
  readonly root: number;
  /** Settles when that process ends. */
  readonly ended: Promise<ShellExit>;
  /** Lets the command run. */
  open(): void;
  /** Makes sure that it never does. */
  abandon(): void;
  /** Closes the outputs once they are read. */
  release(): void;
}

export interface LaunchOwner {
  readonly supervisor: Pick<LaunchSupervisor, 'own' | 'close' | 'abandon'>;
  readonly table?: ReadProcessTable | undefined;
  readonly leftovers?: ShellLaunch['leftovers'];
}

export interface SettledProgram extends AsyncDisposable {
  readonly exited: Promise<ShellExit>;
  terminate(): Promise<ShellExit>;
  processes(): Promise<ReadonlySet<number>>;
}

const terminationMilliseconds = 30_000;

/** Has a program count as ended only once all that it started has, in whichever way it ends. */
export function settle(
  { root, ended, release }: StartedProgram,
  { supervisor, table = readProcessTable, leftovers }: LaunchOwner,
  signal: AbortSignal,
): SettledProgram {
  const tracker = process.platform === 'darwin' ? trackDescendants(root, table) : undefined;
  const readTable = tracker?.table ?? table;
  supervisor.own(root);

  let stopping: Promise<void> | undefined;
  const stopTree = () => (stopping ??= stop());
  const stop = async () => {
    const request = {
      root,
      group: root,
      deadlineMilliseconds: terminationMilliseconds,
      table: readTable,
    };
    let survivors: number[];
    try {
      survivors = await terminateOwnedProcesses(request);
    } catch (cause) {
      const reason = `Cleanup could not confirm that every owned process stopped: ${messageOf(cause)}`;
      throw new Error(reason, { cause });
    } finally {
      await tracker?.stop();
    }
    if (survivors.length > 0) {
      throw new Error(`Owned processes survived termination: ${survivors.join(', ')}.`);
    }
  };
  const stopQuietly = () => stopTree().catch(() => undefined); // `exited` tells of the failure

  const forget = onAbort(signal, () => void stopQuietly());
  const exited = (async () => {
    let isConfirmed = false;
    try {
      const exit = await ended;
      await stopTree();
      await leftovers?.end().catch(() => undefined); // whoever gave them hears of it, too
      isConfirmed = true;
      return exit;
    } finally {
      forget();
      release();
      if (isConfirmed) supervisor.close();
      else supervisor.abandon();
    }
  })();
  exited.catch(() => undefined); // whoever waits hears of it
  const terminate = async () => {
    await stopQuietly();
    return exited;
  };
  return {
    exited,
    terminate,
    processes: async () => ownedProcesses(await readTable(), root, root),
    async [Symbol.asyncDispose]() {
      await terminate();
    },
  };
}
