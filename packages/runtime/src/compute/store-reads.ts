import type { ContentDigest } from '@zorlen/core';
import type { ActionDigest, ComputeStoreEntry } from '../contracts/compute.ts';
import { createRecord } from './cached-record.ts';
import { digestAction, leafActionOf } from './canonical-action.ts';
import { digestContent } from './digests.ts';
import { MAX_CLOSURE_BYTES, MAX_CLOSURE_ENTRIES } from './owned-encoding.ts';
import { createReadTier, type ReadTier } from './read-tier.ts';
import type {
  ActionStore,
  CachedActionRecord,
  ComputeStoreSession,
  ContentStore,
} from './store-contract.ts';

export interface StoreReadsOptions {
  readonly session: ComputeStoreSession;
  /** The store's generation as far as it is known here. */
  liveGeneration(): number;
  /** How much of what was read stays in memory; with 0, every read asks the store. */
  readonly readCacheBytes: number;
}

/** A read or a publication, which comes to nothing when the store is cleared meanwhile. */
export interface StoreAccess {
  readonly generation: number;
  readonly signal: AbortSignal | undefined;
}

type ContentRead = Awaited<ReturnType<ContentStore['read']>>;
type RecordRead = Awaited<ReturnType<ActionStore['read']>>;

const miss = { status: 'miss' } as const;

/** Finds records and their contents among a store's entries. */
export class StoreReads {
  readonly #options: StoreReadsOptions;
  readonly #staging: ContentStore;
  #generation: number | undefined;
  #tier: ReadTier | undefined;
  /** The actions whose results are no leaves, by their content. */
  #roots = new Map<ContentDigest, ActionDigest>();

  /** Contents that are still to be stored can be read from the staging. */
  constructor(options: StoreReadsOptions, staging: ContentStore) {
    this.#options = options;
    this.#staging = staging;
  }

  begin(signal: AbortSignal | undefined): StoreAccess {
    const { liveGeneration, readCacheBytes } = this.#options;
    const generation = liveGeneration();
    if (generation !== this.#generation) {
      this.#generation = generation;
      this.#roots = new Map();
      this.#tier = readCacheBytes > 0 ? createReadTier(readCacheBytes) : undefined;
    }
    return { generation, signal };
  }

  isCurrent({ generation }: StoreAccess): boolean {
    return generation === this.#options.liveGeneration();
  }

  /** From now on the store is asked again. */
  forget(): void {
    this.#generation = undefined;
  }

  async readContent(digest: ContentDigest, signal: AbortSignal | undefined): Promise<ContentRead> {
    const access = this.begin(signal);
    const cached = await (this.#tier?.contents ?? this.#staging).read({ digest });
    if (cached.status === 'hit') return this.isCurrent(access) ? cached : miss;

    const action = this.#roots.get(digest) ?? leafActionOf(digest);
    const [entry] = await this.#fetch([action], access);
    if (entry?.contentDigest !== digest) {
      this.forget(); // a record counted on it, so what is remembered here is out of date
      return miss;
    }
    const { bytes } = entry;
    await this.#tier?.contents.write({ digest, bytes });
    if (!this.isCurrent(access)) return miss;
    return { status: 'hit', bytes: this.#tier ? new Uint8Array(bytes) : bytes };
  }

  async readRecord(digest: ActionDigest, signal: AbortSignal | undefined): Promise<RecordRead> {
    const access = this.begin(signal);
    const cached = await this.#tier?.records.read({ digest });
    if (cached?.status === 'hit') return this.isCurrent(access) ? cached : miss;

    const [root] = await this.#fetch([digest], access);
    if (!root) return miss;
    const { action, actionDigest, contentDigest, bytes, mediaType, requiredContent = [] } = root;
    const output = { digest: contentDigest, size: bytes.length, mediaType };
    const record = createRecord(action, { actionDigest, output }, requiredContent);
    const leaves = await this.#fetchLeaves(record, access);
    if (!leaves || !this.isCurrent(access)) return miss;
    await this.keep(record, [...leaves, [contentDigest, bytes]]);
    return { status: 'hit', record };
  }

  /** Takes contents that nobody changes any more. A record that is found counts on them, so they go first. */
  async keep(
    record: CachedActionRecord,
    contents: readonly (readonly [ContentDigest, Uint8Array])[],
  ): Promise<void> {
    this.#roots.set(record.output.digest, record.actionDigest);
    if (!this.#tier) return;
    for (const [digest, bytes] of contents) await this.#tier.contents.write({ digest, bytes });
    await this.#tier.records.publish({ record });
  }

  /**
   * The leaves that a new record in the tier needs besides what is there, or nothing when they aren't all to be had.
   * Without a tier they are read one by one, when they are asked for.
   */
  async #fetchLeaves(
    { output, requiredContent = [] }: CachedActionRecord,
    access: StoreAccess,
  ): Promise<readonly (readonly [ContentDigest, Uint8Array])[] | undefined> {
    if (requiredContent.length + 1 > MAX_CLOSURE_ENTRIES) return undefined;
    if (!this.#tier) return [];
    let room = MAX_CLOSURE_BYTES - output.size;
    const missing: ContentDigest[] = [];
    for (const digest of requiredContent) {
      const held = await this.#tier.contents.read({ digest });
      if (held.status === 'hit') room -= held.bytes.length;
      else missing.push(digest);
    }
    const leaves = await this.#fetch(missing.map(leafActionOf), access, room);
    if (leaves.length < missing.length || room < 0) return undefined;
    return leaves.map(({ contentDigest, bytes }) => [contentDigest, bytes]);
  }

  /** What can't be had is left out, and so is what isn't what it says. */
  async #fetch(
    digests: readonly ActionDigest[],
    access: StoreAccess,
    maxBytes = MAX_CLOSURE_BYTES,
  ): Promise<readonly ComputeStoreEntry[]> {
    if (digests.length === 0 || maxBytes <= 0) return [];
    const { generation, signal } = access;
    const answer = await this.#options.session.get({
      digests,
      maxEntries: digests.length,
      maxBytes,
      generation,
      ...(signal && { signal }),
    });
    const entries: ComputeStoreEntry[] = [];
    for (const entry of answer.status === 'ok' ? answer.entries : []) {
      if (await isIntact(entry)) entries.push(entry);
    }
    signal?.throwIfAborted();
    return this.isCurrent(access) ? entries : [];
  }
}

async function isIntact(entry: ComputeStoreEntry): Promise<boolean> {
  const { action, actionDigest, contentDigest, bytes } = entry;
  return (
    digestAction({ action }) === actionDigest && (await digestContent({ bytes })) === contentDigest
  );
}
