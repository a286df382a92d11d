import type { ActionDigest } from '../contracts/compute.ts';
import { createMemoryContentStore } from './memory-content-store.ts';
import { RecentlyUsed } from './recently-used.ts';
import type { ActionStore, CachedActionRecord, ContentStore } from './store-contract.ts';

/** What a host has read or stored lately, so that it needn't ask the store again. */
export interface ReadTier {
  readonly contents: ContentStore;
  readonly records: ActionStore;
}

/** A record that names thousands of leaves has some hundred kilobytes, others have less than one. */
const MAX_RECORD_BYTES = 16 * 1024 * 1024;

export function createReadTier(maxBytes: number): ReadTier {
  return {
    contents: createMemoryContentStore({ maxBytes, ownsProducerWrites: true }),
    records: createMemoryActionStore(),
  };
}

function createMemoryActionStore(): ActionStore {
  const limits = { maxBytes: MAX_RECORD_BYTES, maxEntries: Number.MAX_SAFE_INTEGER };
  const records = new RecentlyUsed<ActionDigest, CachedActionRecord>(
    limits,
    (record) => JSON.stringify(record).length,
  );
  return {
    async read({ digest, signal }) {
      signal?.throwIfAborted();
      const record = records.get(digest);
      return record ? { status: 'hit', record } : { status: 'miss' };
    },
    async publish({ record, signal }) {
      signal?.throwIfAborted();
      if (!records.touch(record.actionDigest)) records.add(record.actionDigest, record);
      return { status: 'published' };
    },
    maintenance: records.maintenance,
  };
}
