import type { ContentDigest } from '@zorlen/core';
import type { ActionDigest, ActionStore, CachedActionRecord, ContentStore } from './contract.ts';
import { createMemoryContentStore } from './memory-content-store.ts';
import { RecentlyUsed } from './recently-used.ts';

/** What a host has read or stored lately, so that it needn't ask the store again. */
export interface ReadTier {
  readonly contents: ContentStore;
  readonly records: ActionStore;
}

const MAX_RECORDS = 4096; // a few megabytes, however many leaves they name

export function createReadTier(maxBytes: number): ReadTier {
  return {
    contents: createMemoryContentStore({ maxBytes, ownsProducerWrites: true }),
    records: createMemoryActionStore(),
  };
}

/** The contents go in first: a record that is found counts on them. */
export async function keepInTier(
  { contents, records }: ReadTier,
  record: CachedActionRecord,
  held: Iterable<readonly [ContentDigest, Uint8Array]>,
): Promise<void> {
  for (const [digest, bytes] of held) await contents.write({ digest, bytes });
  await records.publish({ record });
}

function createMemoryActionStore(): ActionStore {
  const limits = { maxBytes: Number.MAX_SAFE_INTEGER, maxEntries: MAX_RECORDS };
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
