/*
 * Keeps values in memory within a limit on entries and on bytes, and counts how it fares. A
 * JavaScript Map iterates in insertion order, so a used value is taken out and put back at the
 * end, and eviction starts from the front. The running byte total is kept by hand beside the map,
 * so both must change together.
 */
import type { StoreMaintenance, StoreStatistics } from './store-contract.ts';

export interface StorageLimits {
  readonly maxBytes: number;
  readonly maxEntries: number;
}

/** Values by key. What nobody has used for longest makes room for what is new. */
export class RecentlyUsed<Key, Value> {
  readonly #limits: StorageLimits;
  readonly #sizeOf: (value: Value) => number;
  /** The least recently used stands first. */
  readonly #values = new Map<Key, Value>();
  #bytes = 0;
  #hits = 0;
  #misses = 0;
  #evictions = 0;

  constructor(limits: StorageLimits, sizeOf: (value: Value) => number) {
    this.#limits = limits;
    this.#sizeOf = sizeOf;
  }

  get(key: Key): Value | undefined {
    const value = this.touch(key);
    if (value === undefined) this.#misses += 1;
    else this.#hits += 1;
    return value;
  }

  /** Marks a value as used without counting that somebody asked for it. */
  touch(key: Key): Value | undefined {
    const value = this.#values.get(key);
    if (value === undefined) return undefined;
    this.#values.delete(key);
    this.#values.set(key, value);
    return value;
  }

  /** Takes a new key only. */
  add(key: Key, value: Value): void {
    const size = this.#sizeOf(value);
    // Drops the oldest values until the new one fits. With maxBytes 10 and values of 4 and 5 held,
    // adding 3 would give 12, so the 4 goes; 5 + 3 fits and the loop stops.
    for (const [oldest, old] of this.#values) {
      const isRoomLeft = this.#values.size < this.#limits.maxEntries;
      if (isRoomLeft && this.#bytes + size <= this.#limits.maxBytes) break;
      this.#values.delete(oldest);
      // The size is worked out again here, so sizeOf must give the same number as when the value
      // was added, or the total drifts.
      this.#bytes -= this.#sizeOf(old);
      this.#evictions += 1;
    }
    this.#values.set(key, value);
    this.#bytes += size;
  }

  clear(): void {
    this.#values.clear();
    this.#bytes = 0;
  }

  get maintenance(): StoreMaintenance {
    return {
      status: 'supported',
      inspect: async ({ signal } = {}) => {
        signal?.throwIfAborted();
        return { status: 'supported', statistics: this.#statistics };
      },
      clear: async ({ signal } = {}) => {
        signal?.throwIfAborted();
        this.clear();
        return { status: 'cleared' };
      },
    };
  }

  get #statistics(): StoreStatistics {
    return {
      entries: this.#values.size,
      bytes: this.#bytes,
      hits: this.#hits,
      misses: this.#misses,
      evictions: this.#evictions,
    };
  }
}
