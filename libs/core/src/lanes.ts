/** Maps the items with at most `width` of them in work at once; the results keep the items' order. */
export async function mapInLanes<Item, Result>(
  items: readonly Item[],
  width: number,
  map: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const upcoming = items.entries(); // shared: each lane takes the next item that nobody has
  let failed = false;
  const lane = async (): Promise<void> => {
    for (const [index, item] of upcoming) {
      if (failed) return; // the caller hears of the first failure; starting more work would be for nothing
      try {
        results[index] = await map(item, index);
      } catch (error) {
        failed = true;
        throw error;
      }
    }
  };
  await Promise.all(Array.from({ length: Math.min(width, items.length) }, lane));
  return results;
}

/** Runs one task at a time, in the order they were given. A task that fails doesn't stop the next. */
export function createSerialQueue(): <Result>(
  task: () => Promise<Result> | Result,
) => Promise<Result> {
  let last: Promise<unknown> = Promise.resolve();
  return (task) => {
    const result = last.then(task);
    last = result.catch(() => undefined);
    return result;
  };
}

/** A serial queue for each key. Tasks of different keys don't wait for each other. */
export function createKeyedQueue(): <Result>(
  key: string,
  task: () => Promise<Result> | Result,
) => Promise<Result> {
  const queues = new Map<
    string,
    { readonly run: ReturnType<typeof createSerialQueue>; tasks: number }
  >();
  return async (key, task) => {
    const queue = queues.getOrInsertComputed(key, () => ({ run: createSerialQueue(), tasks: 0 }));
    queue.tasks += 1;
    try {
      return await queue.run(task);
    } finally {
      queue.tasks -= 1;
      if (queue.tasks === 0) queues.delete(key);
    }
  };
}
