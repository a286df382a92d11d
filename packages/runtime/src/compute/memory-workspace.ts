/*
 * Entries are held by action digest, with indexes that lead from a discovery key to actions and
 * from a required content to the entries that need it. Publishing adds or refreshes entries, links
 * them to the discovery key and only then evicts. Reading an entry and publishing it again both
 * move it to the end of the map, so eviction meets the least recently used first.
 */
import type { ContentDigest } from '@zorlen/core';
import type { ActionDigest, ComputeDiscovery, ComputeStoreEntry } from '../contracts/compute.ts';
import { ActionIndex } from './action-index.ts';
import { leafActionOf } from './canonical-action.ts';
import type { ComputeGetAnswer, ComputeGetRequest, ComputePutAnswer } from './store-contract.ts';
import {
  answerComputeGet,
  computeDiscoveryKey,
  maximumDiscoveryCandidates,
  type AdmittedPut,
} from './store-requests.ts';

/** What kernel hosts have stored for one workspace since it was last cleared. */
export class MemoryWorkspace {
  /** The sum over all entries. */
  bytes = 0;
  /** The least recently used stands first. */
  readonly entries = new Map<ActionDigest, ComputeStoreEntry>();
  /**
   * Nothing takes a digest out of this set again, so the action stays refused for as long as this
   * workspace object lives.
   */
  readonly #poisoned = new Set<ActionDigest>();
  readonly #discovery = new ActionIndex<string>();
  /** The entries that are of no use without a content. */
  readonly #dependents = new ActionIndex<ContentDigest>();

  get(request: ComputeGetRequest): Promise<ComputeGetAnswer> {
    return answerComputeGet(request, this.#candidates(request.discovery), (digest) => {
      // This comes before the lookup because an entry that was stored before its action was
      // poisoned is still in the map.
      if (this.#poisoned.has(digest)) return 'poisoned';
      const entry = this.entries.get(digest);
      // The length is known without a copy; the bytes are copied, and the entry marked as used,
      // only when read is called.
      return entry && { byteLength: entry.bytes.length, read: () => this.#read(entry) };
    });
  }

  /** Keeps the first result of each action. */
  publish(
    { entries, diverging }: AdmittedPut,
    discovery: ComputeDiscovery | undefined,
    maxBytes: number,
  ): ComputePutAnswer {
    // Poisoning comes first, so that the loop below also skips entries of this same put.
    for (const digest of diverging) this.#poisoned.add(digest);
    const published = new Set<ActionDigest>();
    for (const entry of entries) {
      const known = this.entries.get(entry.actionDigest);
      // If A is held with content X, a put of A with X counts as published, while A with Y becomes
      // a conflict and X stays.
      const isOther = known && known.contentDigest !== entry.contentDigest;
      if (isOther || this.#poisoned.has(entry.actionDigest)) continue;
      if (known) this.#markUsed(known);
      else this.#add(entry);
      published.add(entry.actionDigest);
    }
    if (discovery !== undefined) {
      const key = computeDiscoveryKey(discovery);
      for (const digest of published) this.#discovery.add(key, digest);
    }
    this.#makeRoom(maxBytes, published);
    const conflicts = entries.filter(({ actionDigest }) => !published.has(actionDigest));
    return {
      status: 'committed',
      published: [...published],
      conflicts: [...diverging, ...conflicts.map(({ actionDigest }) => actionDigest)],
    };
  }

  #candidates(discovery: ComputeDiscovery | undefined): readonly ActionDigest[] {
    if (discovery === undefined) return [];
    const found = this.#discovery.of(computeDiscoveryKey(discovery));
    return [...found].slice(0, maximumDiscoveryCandidates);
  }

  #read(entry: ComputeStoreEntry): ComputeStoreEntry {
    this.#markUsed(entry);
    return { ...entry, bytes: new Uint8Array(entry.bytes) };
  }

  #markUsed(entry: ComputeStoreEntry): void {
    // Setting a key that a Map already has keeps its old place, so it must be deleted to move to
    // the end.
    this.entries.delete(entry.actionDigest);
    this.entries.set(entry.actionDigest, entry);
  }

  #add(entry: ComputeStoreEntry): void {
    const { actionDigest, requiredContent = [] } = entry;
    const bytes = new Uint8Array(entry.bytes);
    this.entries.set(actionDigest, { ...entry, bytes });
    this.bytes += bytes.length;
    for (const required of requiredContent) this.#dependents.add(required, actionDigest);
  }

  /** Evicts what was used longest ago, but nothing that an entry still needs. */
  #makeRoom(maxBytes: number, kept: ReadonlySet<ActionDigest>): void {
    for (const entry of this.entries.values()) {
      if (this.bytes <= maxBytes) return;
      if (!kept.has(entry.actionDigest)) this.#evictUnneeded(entry);
    }
  }

  /** A root goes with the leaves that nothing else needs. */
  #evictUnneeded(entry: ComputeStoreEntry): void {
    const { actionDigest, contentDigest, bytes, requiredContent = [] } = entry;
    // A content that others require stays until the last of them is evicted.
    if (this.#dependents.has(contentDigest)) return;
    this.entries.delete(actionDigest);
    this.bytes -= bytes.length;
    this.#discovery.forget(actionDigest);
    for (const required of requiredContent) {
      // The link must go before the leaf is tried, or the leaf would still look needed. With roots
      // R and S on leaf L, evicting R leaves L, and evicting S then takes L along.
      this.#dependents.delete(required, actionDigest);
      const leaf = this.entries.get(leafActionOf(required));
      if (leaf) this.#evictUnneeded(leaf);
    }
  }
}
