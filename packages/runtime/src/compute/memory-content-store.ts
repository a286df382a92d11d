/*
 * Keeps byte arrays under their digests and lets the least recently used go when a limit is
 * exceeded. A write is copied and checked against its digest unless the options leave both to the
 * writers; a read hands out a copy either way.
 */
import type { ContentDigest } from '@zorlen/core';
import { contentDigest, digestContent } from './digests.ts';
import { CacheCorruptionError } from './errors.ts';
import { RecentlyUsed, type StorageLimits } from './recently-used.ts';
import type { ContentStore } from './store-contract.ts';

export interface MemoryContentStoreOptions {
  readonly maxBytes: number;
  readonly maxEntries?: number;
  readonly maxEntryBytes?: number;
  /** The writers vouch for their digests and never change what they wrote. */
  readonly ownsProducerWrites?: boolean;
}

/** Contents in memory, within bounds. */
export function createMemoryContentStore(options: MemoryContentStoreOptions): ContentStore {
  const { ownsProducerWrites = false } = options;
  const { maxEntryBytes, ...limits } = validateOptions(options);
  // An entry limit above the total has no effect: with 100 for an entry and 8 in all, 8 counts.
  const largest = Math.min(maxEntryBytes, limits.maxBytes);
  const contents = new RecentlyUsed<ContentDigest, Uint8Array>(limits, ({ length }) => length);
  return {
    async read({ digest, signal }) {
      signal?.throwIfAborted();
      const bytes = contents.get(contentDigest({ value: digest }));
      return bytes ? { status: 'hit', bytes: new Uint8Array(bytes) } : { status: 'miss' };
    },
    async write({ digest, bytes, signal }) {
      signal?.throwIfAborted();
      contentDigest({ value: digest });
      // The copy is made before hashing gives up the thread. A caller that changes its array
      // meanwhile can't alter what was checked.
      const owned = ownsProducerWrites ? bytes : new Uint8Array(bytes);
      if (!ownsProducerWrites && (await digestContent({ bytes: owned })) !== digest) {
        throw new CacheCorruptionError('Content bytes do not match their declared digest.');
      }
      signal?.throwIfAborted();
      // Nothing is awaited from here on, so two writes of one digest can't both add it. Content
      // that is already held counts as used again.
      if (contents.touch(digest)) return { status: 'existing' };
      if (bytes.length > largest || limits.maxEntries === 0) {
        return { status: 'rejected', reason: 'entry-too-large' };
      }
      contents.add(digest, owned);
      return { status: 'stored' };
    },
    maintenance: contents.maintenance,
  };
}

function validateOptions({
  maxBytes,
  maxEntries = Number.MAX_SAFE_INTEGER,
  maxEntryBytes = maxBytes,
}: MemoryContentStoreOptions): StorageLimits & { readonly maxEntryBytes: number } {
  const limits = { maxBytes, maxEntries, maxEntryBytes };
  for (const [name, limit] of Object.entries(limits)) {
    // This refuses NaN, Infinity and fractions as well. A bad maxBytes is also the default of
    // maxEntryBytes, but it comes first and is reported under its own name.
    if (Number.isSafeInteger(limit) && limit >= 0) continue;
    throw new TypeError(`${name} must be a non-negative safe integer.`);
  }
  return limits;
}
