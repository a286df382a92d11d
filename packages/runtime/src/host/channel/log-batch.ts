import type { WorkerLogEntry } from '../../contracts/kernel-runtime.ts';

/** Milliseconds that entries may wait for others. */
const batchPeriod = 50;
const mostEntries = 200;

export interface LogBatch {
  add(entry: WorkerLogEntry): void;
  flush(): void;
}

/** A kernel may log thousands of lines: they leave together, and before the answers that they belong to. */
export function createLogBatch(send: (entries: readonly WorkerLogEntry[]) => void): LogBatch {
  let entries: WorkerLogEntry[] = [];
  let timer: NodeJS.Timeout | undefined;

  const flush = (): void => {
    clearTimeout(timer);
    timer = undefined;
    if (entries.length === 0) return;
    const batch = entries;
    entries = [];
    try {
      send(batch);
    } catch {
      // Something in the data can't be sent. The messages matter more.
      send(batch.map(({ data: _data, ...entry }) => entry));
    }
  };
  return {
    add(entry) {
      entries.push(entry);
      if (entries.length >= mostEntries) flush();
      else timer ??= setTimeout(flush, batchPeriod).unref();
    },
    flush,
  };
}
