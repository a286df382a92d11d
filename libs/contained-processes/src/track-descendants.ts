import { setInterval } from 'node:timers';
import { boundedTable } from './owned-processes.ts';
import type { ProcessRow, ProcessTable, ReadProcessTable } from './process-table.ts';

export interface DescendantTracker {
  /** The processes of now, with those that lost their parent under the root. */
  readonly table: ReadProcessTable;
  stop(): Promise<void>;
}

const trackingMilliseconds = 250;
const observationMilliseconds = 2000;

/**
 * Remembers what descends from a process. macOS hands a process whose parent ends to another one, and then nothing
 * else tells where it came from.
 */
export function trackDescendants(root: number, read: ReadProcessTable): DescendantTracker {
  const known = new Map<number, Pick<ProcessRow, 'pgid' | 'started'>>();
  const table = async () =>
    attribute(await boundedTable(read, observationMilliseconds), root, known);
  let polling: Promise<unknown> | undefined;
  const timer = setInterval(() => {
    polling ??= table()
      .catch(() => undefined)
      .finally(() => (polling = undefined));
  }, trackingMilliseconds);
  timer.unref();
  return {
    table,
    async stop() {
      clearInterval(timer);
      await polling;
    },
  };
}

function attribute(
  table: ProcessTable,
  root: number,
  known: Map<number, Pick<ProcessRow, 'pgid' | 'started'>>,
): ProcessTable {
  const rows = new Map(table.map((row) => [row.pid, row]));
  for (const [pid, { pgid, started }] of known) {
    const row = rows.get(pid);
    if (row?.pgid !== pgid || row.started !== started) known.delete(pid);
  }
  const childrenOf = Map.groupBy(table, ({ ppid }) => ppid);
  const tree = new Set([root, ...known.keys()]);
  for (const parent of tree) {
    for (const { pid, pgid, started } of childrenOf.get(parent) ?? []) {
      if (!tree.has(pid) && started !== '') known.set(pid, { pgid, started });
      tree.add(pid);
    }
  }
  return table.map((row) => (known.has(row.pid) ? { ...row, ppid: root } : row));
}
