import { mapInLanes } from '@zorlen/core';
import type { BatchEntry, EntryReceipt } from '@zorlen/types';

export interface RunBatchOptions {
  /** Tasks in flight at once. */
  readonly limit?: number;
  readonly signal?: AbortSignal | undefined;
}

/** Runs the entries of one phase side by side, and answers their receipts in order. */
export async function runBatch<Entry extends BatchEntry>(
  entries: readonly Entry[],
  run: (entry: Entry) => Promise<EntryReceipt>,
  { limit = 8, signal }: RunBatchOptions = {},
): Promise<EntryReceipt[]> {
  const receipts: EntryReceipt[] = [];
  await mapInLanes(batchTasks(entries), limit, async (task) => {
    for (const index of task) {
      receipts[index] = signal?.aborted
        ? { outcome: 'failed', error: signal.reason }
        : await run(entries[index]!);
    }
  });
  return receipts;
}

/** Entries by index that have to run one after another: the appends to one file. All others stand alone. */
export function batchTasks(entries: readonly BatchEntry[]): number[][] {
  const tasks: number[][] = [];
  const appends = new Map<string, number[]>();
  for (const [index, entry] of entries.entries()) {
    const task = entry.op === 'append' ? appends.get(entry.path) : undefined;
    if (task) {
      task.push(index);
      continue;
    }
    const started = [index];
    tasks.push(started);
    if (entry.op === 'append') appends.set(entry.path, started);
  }
  return tasks;
}
