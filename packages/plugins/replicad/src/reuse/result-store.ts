import { adopt, release } from '@zorlen/opencascade';
import { nativesIn } from '../lifetimes.ts';

/** Shared by all stores: how many bytes they may hold together, and how many they do. */
export interface ByteBudget {
  readonly limit: number;
  used: number;
}

type RetainedResult =
  | { readonly kind: 'value'; readonly value: unknown; readonly warnings?: readonly string[] }
  | { readonly kind: 'failure'; readonly error: Error };

interface TierEntry {
  readonly retained: RetainedResult;
  readonly bytes: number;
  /** How many builds had been delivered when it was last used. */
  generation: number;
  /** The results that it was computed from. */
  readonly parents: readonly string[];
}

export interface ResultStoreOptions {
  readonly budget: ByteBudget;
  /** The default is that of some hundred edits of a long model. */
  readonly maxEntries?: number;
  /** After how many delivered builds an unused result goes. */
  readonly decaySpan?: number;
}

/**
 * Keeps the results of operations. A result stays at least as long as what was computed from it: both share edges and
 * faces, and a model may look for those of the one in the other.
 */
export function createResultStore({
  budget,
  maxEntries = 20_000,
  decaySpan = 32,
}: ResultStoreOptions) {
  const entries = new Map<string, TierEntry>(); // the least recently used first
  const dependents = new Map<string, Set<string>>();
  let generation = 0;
  let bytes = 0;
  let isBuilding = false;

  const isOver = () => entries.size > maxEntries || budget.used > budget.limit;
  // The model still holds what its build has used, so letting go of that would free nothing.
  const isInUse = (entry: TierEntry) => isBuilding && entry.generation === generation;

  function evict(key: string, { retained, parents, bytes: freed }: TierEntry): void {
    entries.delete(key);
    bytes -= freed;
    budget.used -= freed;
    for (const parent of parents) {
      const others = dependents.get(parent);
      others?.delete(key);
      if (others?.size === 0) dependents.delete(parent);
    }
    if (retained.kind === 'value') for (const native of nativesIn(retained.value)) release(native);
  }

  /** Takes the oldest results first, but none that others were computed from. */
  function evictToCap(): void {
    let mayFindMore = true;
    while (mayFindMore) mayFindMore = evictUpToParent();
  }

  /** Gives whether something older has become free. */
  function evictUpToParent(): boolean {
    for (const [key, entry] of entries) {
      if (!isOver() || isInUse(entry)) return false;
      if (dependents.has(key)) continue;
      evict(key, entry);
      if (entry.parents.length > 0) return true;
    }
    return false;
  }

  function evictUnused(): void {
    const stale = [...entries]
      .filter(([, entry]) => entry.generation < generation - decaySpan)
      .toReversed(); // what was computed from another comes before it
    let evicted = 0;
    do {
      evicted = 0;
      for (const [key, entry] of stale) {
        if (!entries.has(key) || dependents.has(key)) continue;
        evict(key, entry);
        evicted += 1;
      }
    } while (evicted > 0);
  }

  return {
    has: (key: string) => entries.has(key),
    /** The store goes on owning what it gives. */
    find(key: string): RetainedResult | undefined {
      const entry = entries.get(key);
      if (!entry) return undefined;
      entries.delete(key);
      entries.set(key, entry);
      entry.generation = generation;
      return entry.retained;
    },
    admit(key: string, retained: RetainedResult, cost: number, inputs: Iterable<string>): void {
      const parents = [...inputs].filter((parent) => parent !== key && entries.has(parent));
      for (const parent of parents) {
        dependents.getOrInsertComputed(parent, () => new Set()).add(key);
      }
      if (retained.kind === 'value') for (const native of nativesIn(retained.value)) adopt(native);
      entries.set(key, { retained, bytes: cost, generation, parents });
      bytes += cost;
      budget.used += cost;
      evictToCap();
    },
    beginBuild(): void {
      isBuilding = true;
    },
    endBuild(isDelivered: boolean): void {
      isBuilding = false;
      if (isDelivered) {
        generation += 1;
        evictUnused();
      }
      evictToCap();
    },
    evictToCap,
    size: () => ({ entries: entries.size, bytes }),
    dispose(): void {
      for (const [key, entry] of [...entries].toReversed()) evict(key, entry);
    },
  };
}
