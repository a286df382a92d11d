import { mapInLanes } from '@zorlen/core';

/** Runs the task for all items, a few at a time. The first failure aborts the others, and is thrown once they have ended. */
export async function runAll<Item>(
  items: readonly Item[],
  { limit, signal }: { readonly limit: number; readonly signal: AbortSignal },
  task: (item: Item, signal: AbortSignal) => Promise<void>,
): Promise<void> {
  const others = new AbortController();
  const shared = AbortSignal.any([signal, others.signal]);
  let failure: { readonly error: unknown } | undefined;
  await mapInLanes(items, limit, async (item) => {
    if (failure || signal.aborted) return;
    try {
      await task(item, shared);
    } catch (error) {
      failure ??= { error };
      others.abort(error);
    }
  });
  signal.throwIfAborted();
  if (failure) throw failure.error;
}
