/*
 * Saves and looks up one computed value by means of two stores: the action digest leads to a
 * record, and the record leads to its contents by their content digests. A lookup goes from the
 * record to the contents and ends in the codec's decoding. Storing starts with the codec's
 * encoding, and the record goes last. Absence and rejection are ordinary answers here, while a
 * size that contradicts the record throws.
 */
import type { ContentDigest } from '@zorlen/core';
import type { ActionDigest, CanonicalAction, ComputeCodec } from '../contracts/compute.ts';
import { createRecord, validateRecord } from './cached-record.ts';
import { CacheCorruptionError } from './errors.ts';
import { ownEncodedContent } from './owned-encoding.ts';
import type { ActionStore, ContentStore } from './store-contract.ts';

export interface ValueStores {
  readonly contentStore: ContentStore;
  readonly actionStore: ActionStore;
}

/** What a value is stored under, and how. */
export interface ValueIdentity<Value> {
  readonly action: CanonicalAction;
  readonly actionDigest: ActionDigest;
  readonly codec: ComputeCodec<Value>;
}

export type CacheLookup<Value> =
  | { readonly status: 'hit'; readonly value: Value; readonly contentDigest: ContentDigest }
  | { readonly status: 'miss' };

/** How storing a value ended. */
export type StoredPublication =
  | { readonly status: 'stored'; readonly contentDigest: ContentDigest }
  | { readonly status: 'skipped'; readonly reason: string };

export async function readCache<Value>(
  { contentStore, actionStore }: ValueStores,
  { actionDigest, codec }: ValueIdentity<Value>,
  signal: AbortSignal,
): Promise<CacheLookup<Value>> {
  const found = await actionStore.read({ digest: actionDigest, signal });
  if (found.status === 'miss') return found;
  const { record } = found;
  // Runs before any content is read, so that neither the digests to fetch nor the codec rest on an
  // unchecked record.
  validateRecord({ record, codec, expectedDigest: actionDigest });

  const { output, requiredContent = [] } = record;
  // The reads run at the same time, but Promise.all keeps the order of the list, so the output is
  // first below whichever read ends first.
  const contents = await Promise.all(
    [output.digest, ...requiredContent].map(async (digest) => {
      const content = await contentStore.read({ digest, signal });
      return content.status === 'hit' ? ([digest, content.bytes] as const) : undefined;
    }),
  );
  const [root, ...leaves] = contents;
  // One absent content makes the whole lookup a miss, so the codec never decodes with only some of
  // its leaves.
  if (!root || !leaves.every((leaf) => leaf !== undefined)) return { status: 'miss' };
  const [contentDigest, bytes] = root;
  if (bytes.length !== output.size) {
    throw new CacheCorruptionError('Cached content has another size than its record says.');
  }
  const value = await codec.decode({ bytes, content: new Map(leaves), signal });
  return { status: 'hit', value, contentDigest };
}

/**
 * Stores the contents and then the record that needs them. Nothing ends it in between, since a store may hold the
 * contents until the record comes.
 */
export async function publishComputed<Value>(
  { contentStore, actionStore }: ValueStores,
  { action, actionDigest, codec }: ValueIdentity<Value>,
  value: Value,
  signal: AbortSignal,
): Promise<StoredPublication> {
  const encoded = await codec.encode({ value, signal });
  const { bytes, digest, content } = await ownEncodedContent(encoded, signal);
  // The leaves go before the output that needs them. A rejection returns before the record is
  // published, so no record comes to name the rejected content.
  for (const [leaf, leafBytes] of [...content, [digest, bytes] as const]) {
    const written = await contentStore.write({ digest: leaf, bytes: leafBytes });
    if (written.status === 'rejected') return { status: 'skipped', reason: written.reason };
  }
  const output = { digest, size: bytes.length, mediaType: codec.mediaType };
  // The record names the output and the leaves separately, and a lookup joins them again.
  const record = createRecord(action, { actionDigest, output }, content.keys());
  const published = await actionStore.publish({ record, signal });
  if (published.status === 'rejected') return { status: 'skipped', reason: published.reason };
  return { status: 'stored', contentDigest: digest };
}
