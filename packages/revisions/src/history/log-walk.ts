/** What the walk has to know of a revision. */
export interface WalkNode<Entry> {
  /** The first one is the revision that it was made from. */
  readonly parents: readonly string[];
  /** When it was committed. */
  readonly seconds: number;
  readonly entry: Entry;
}

/** Returns nothing for a revision that the store lacks. */
export type ReadWalkNode<Entry> = (id: string) => Promise<WalkNode<Entry> | undefined>;

/**
 * Lists revisions from the heads down. Each line is followed through before the next begins, and a revision never comes
 * before one of its children.
 *
 * With a limit, the times of the commits tell how far the graph has to be read to be sure of that. Clocks can be wrong,
 * so then a child may come late; without a limit everything is read first.
 */
export async function walkRevisionLog<Entry>(
  heads: readonly string[],
  read: ReadWalkNode<Entry>,
  limit = Infinity,
): Promise<Entry[]> {
  const known = new Map<string, WalkNode<Entry>>();
  const unread = new Set<string>(); // known, but their parents aren't yet
  const waitingChildren = new Map<string, number>();
  const emitted = new Set<string>();
  const entries: Entry[] = [];

  const discover = async (id: string) => {
    if (known.has(id)) return;
    const node = await read(id);
    if (!node) return;
    known.set(id, node);
    unread.add(id);
  };
  const expand = async (id: string) => {
    if (!unread.delete(id)) return;
    for (const parent of known.get(id)!.parents) {
      await discover(parent);
      if (known.has(parent)) waitingChildren.set(parent, (waitingChildren.get(parent) ?? 0) + 1);
    }
  };

  const stack: string[] = [];
  const stacked = new Set<string>();
  const offer = (ids: readonly string[]) => {
    for (const id of ids.toReversed()) {
      if (!known.has(id) || emitted.has(id) || stacked.has(id)) continue;
      stack.push(id);
      stacked.add(id);
    }
  };

  for (const head of heads) await discover(head);
  offer(heads);
  if (limit === Infinity) for (const id of unread) await expand(id); // the set grows meanwhile

  while (entries.length < limit && stack.length > 0) {
    const id = stack.at(-1)!;
    if (emitted.has(id) || (waitingChildren.get(id) ?? 0) > 0) {
      stacked.delete(stack.pop()!); // its last child offers it again
      continue;
    }
    const node = known.get(id)!;
    const mayBeChild = latestOf(unread, known, id, node.seconds);
    if (mayBeChild !== undefined) {
      await expand(mayBeChild);
      continue;
    }
    stacked.delete(stack.pop()!);
    emitted.add(id);
    entries.push(node.entry);
    await expand(id);
    for (const parent of node.parents) {
      const waiting = waitingChildren.get(parent);
      if (waiting) waitingChildren.set(parent, waiting - 1);
    }
    offer(node.parents);
  }
  return entries;
}

/** The latest revision whose parents aren't read yet, unless it is older than the given time. */
function latestOf(
  unread: ReadonlySet<string>,
  known: ReadonlyMap<string, WalkNode<unknown>>,
  except: string,
  seconds: number,
): string | undefined {
  let latest: string | undefined;
  let latestSeconds = -Infinity;
  for (const id of unread) {
    const time = known.get(id)!.seconds;
    if (id === except || time < seconds || time <= latestSeconds) continue;
    latest = id;
    latestSeconds = time;
  }
  return latest;
}
