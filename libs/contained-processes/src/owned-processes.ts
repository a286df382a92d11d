import { setTimeout as wait } from 'node:timers/promises';
import { readProcessTable, type ProcessTable, type ReadProcessTable } from './process-table.ts';

export interface TerminationRequest {
  /** The id of the first process of a launch. */
  readonly root: number;
  /** The process group that ends with it, which is the root's own as a rule. */
  readonly group: number;
  readonly deadlineMilliseconds: number;
  readonly table?: ReadProcessTable;
}

/** Rounds of stop signals. Each catches what was forked in the one before. */
const freezeRounds = 8;
const observationMilliseconds = 10_000; // half a second for 30,000 processes, more on a busy computer
const pollMilliseconds = 20;

/**
 * Ends a process with all that descends from it, and tells the ids of those that are left at the deadline. They are
 * stopped before they are killed, so that none forks while others end. Fails when the process table can't be read:
 * then nobody knows what still runs.
 */
export async function terminateOwnedProcesses(request: TerminationRequest): Promise<number[]> {
  const { root, group, deadlineMilliseconds, table = readProcessTable } = request;
  if (!isTarget(root) || !isTarget(group)) return [];
  const deadline = performance.now() + deadlineMilliseconds;
  const read = () =>
    boundedTable(table, Math.min(observationMilliseconds, deadline - performance.now()));

  const frozen = new Set<number>();
  try {
    for (let round = 0; round < freezeRounds; round += 1) {
      const fresh = ownedProcesses(await read(), root, group).difference(frozen);
      if (fresh.size === 0) break;
      for (const pid of fresh) {
        send(pid, 'SIGSTOP');
        frozen.add(pid);
      }
    }
  } finally {
    for (const pid of frozen) send(pid, 'SIGKILL');
    send(-group, 'SIGKILL');
  }

  for (;;) {
    const rows = await read();
    const living = new Set(rows.flatMap(({ pid, zombie }) => (zombie ? [] : pid)));
    const survivors = frozen.union(ownedProcesses(rows, root, group)).intersection(living);
    if (survivors.size === 0 || performance.now() >= deadline) return [...survivors];
    for (const pid of survivors) send(pid, 'SIGKILL');
    await wait(pollMilliseconds);
  }
}

/** The ids of the root, its descendants and the members of the group, as far as they live. */
export function ownedProcesses(table: ProcessTable, root: number, group: number): Set<number> {
  const childrenOf = Map.groupBy(table, ({ ppid }) => ppid);
  const owned = new Set([root]);
  for (const parent of owned) {
    for (const { pid } of childrenOf.get(parent) ?? []) owned.add(pid); // visited in turn
  }
  for (const { pid, pgid } of table) if (pgid === group) owned.add(pid);
  for (const { pid, zombie } of table) if (zombie) owned.delete(pid);
  return owned;
}

/** Fails when the table isn't there in time. */
export async function boundedTable(
  read: ReadProcessTable,
  milliseconds: number,
): Promise<ProcessTable> {
  const { promise: late, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(
    () => {
      const message = 'Process-table observation timed out; process termination is unconfirmed.';
      reject(new Error(message));
    },
    Math.max(1, milliseconds),
  );
  try {
    return await Promise.race([read(), late]);
  } finally {
    clearTimeout(timer);
  }
}

/** Ids 0 and 1 and negative ones stand for many processes, or for the one that keeps the system up. */
function isTarget(id: number): boolean {
  return Number.isSafeInteger(id) && id > 1;
}

function send(target: number, signal: NodeJS.Signals): void {
  try {
    process.kill(target, signal);
  } catch {
    // It has ended. Whatever could not be signalled shows among the survivors.
  }
}
