import { mapInLanes } from '@zorlen/core';
import type { LongCall } from '../calls.ts';
import { Progress } from './progress.ts';

/** More lanes read no faster. */
export const readManyConcurrency = 8;

/** Works on many items side by side. The work answers the bytes that it read. */
export async function forEachReported<Item>(
  items: readonly Item[],
  { signal, onProgress }: LongCall,
  work: (item: Item, index: number) => Promise<number>,
): Promise<void> {
  const progress = new Progress(items.length, onProgress);
  await mapInLanes(items, readManyConcurrency, async (item, index) => {
    signal?.throwIfAborted();
    progress.finish(1, await work(item, index));
  });
  progress.report();
}
