import { mapInLanes } from '@zorlen/core';
import type { LongCall } from '../calls.ts';

/** More lanes read no faster. */
const readManyConcurrency = 8;
/** Milliseconds between two progress reports at least. */
const progressInterval = 100;

/** Works on many items side by side. The work answers the bytes that it read. */
export async function forEachReported<Item>(
  items: readonly Item[],
  { signal, onProgress }: LongCall,
  work: (item: Item, index: number) => Promise<number>,
): Promise<void> {
  const total = items.length;
  let done = 0;
  let bytes = 0;
  let reportedAt = -Infinity;
  await mapInLanes(items, readManyConcurrency, async (item, index) => {
    signal?.throwIfAborted();
    const read = await work(item, index);
    bytes += read;
    done += 1;
    const now = performance.now();
    if (now - reportedAt < progressInterval) return;
    reportedAt = now;
    onProgress?.({ done, total, bytes });
  });
  onProgress?.({ done, total, bytes });
}
