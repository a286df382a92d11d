import type { ContentDigest } from '@zorlen/core';
import { ActionIndex } from './action-index.ts';
import type {
  ActionDigest,
  ComputeDiscovery,
  ComputeGetAnswer,
  ComputeGetRequest,
  ComputeOmission,
  ComputePutAnswer,
  ComputeStoreEntry,
} from './contract.ts';
import {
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
  readonly #poisoned = new Set<ActionDigest>();
  readonly #discovery = new ActionIndex<string>();
  /** The entries that are of no use without a content. */
  readonly #dependents = new ActionIndex<ContentDigest>();

  find(request: ComputeGetRequest): ComputeGetAnswer {
    const { digests, resident, discovery, maxEntries, maxBytes } = request;
    const entries: ComputeStoreEntry[] = [];
    const omitted: ComputeOmission[] = [];
    let bytes = 0;
    const wanted = new Set([...digests, ...this.#candidates(discovery)]);
    for (const digest of wanted.difference(new Set(resident))) {
      const entry = this.entries.get(digest);
      const isPoisoned = this.#poisoned.has(digest);
      if (isPoisoned || !entry) {
        omitted.push({ digest, reason: isPoisoned ? 'poisoned' : 'missing' });
      } else if (entries.length >= maxEntries || bytes + entry.bytes.length > maxBytes) {
        omitted.push({ digest, reason: 'budget' });
      } else {
        entries.push({ ...entry, bytes: new Uint8Array(entry.bytes) });
        bytes += entry.bytes.length;
        this.#markUsed(entry);
      }
    }
    return { status: 'ok', entries, omitted };
  }

  /** Keeps the first result of each action. */
  publish(
    { entries, diverging }: AdmittedPut,
    discovery: ComputeDiscovery | undefined,
    maxBytes: number,
  ): ComputePutAnswer {
    for (const digest of diverging) this.#poisoned.add(digest);
    const published = new Set<ActionDigest>();
    for (const entry of entries) {
      const known = this.entries.get(entry.actionDigest);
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

  #markUsed(entry: ComputeStoreEntry): void {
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

  /**
   * Evicts what was used longest ago, but nothing that an entry still needs: a root goes before its leaves, which
   * then go in the next round.
   */
  #makeRoom(maxBytes: number, kept: ReadonlySet<ActionDigest>): void {
    for (let before = Infinity; this.entries.size < before;) {
      before = this.entries.size;
      for (const entry of this.entries.values()) {
        if (this.bytes <= maxBytes) return;
        const isNeeded = this.#dependents.has(entry.contentDigest);
        if (!isNeeded && !kept.has(entry.actionDigest)) this.#evict(entry);
      }
    }
  }

  #evict({ actionDigest, bytes, requiredContent = [] }: ComputeStoreEntry): void {
    this.entries.delete(actionDigest);
    this.bytes -= bytes.length;
    this.#discovery.forget(actionDigest);
    for (const required of requiredContent) this.#dependents.delete(required, actionDigest);
  }
}
