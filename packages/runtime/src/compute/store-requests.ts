// What every compute store makes of its requests, in memory or on disk.

import { canonicalJson, recordDigestOf } from '@zorlen/core';
import type { ActionDigest, ComputeDiscovery, ComputeStoreEntry } from '../contracts/compute.ts';
import { digestAction } from './canonical-action.ts';
import { contentDigest } from './digests.ts';
import type {
  ComputeGetAnswer,
  ComputeGetRequest,
  ComputeOmission,
  ComputePutRequest,
} from './store-contract.ts';

/** How many entries one request names at most. */
const MAX_IDENTITIES = 4096;

/** How many entries a description alone finds. */
export const maximumDiscoveryCandidates = 4096;

export function computeDiscoveryKey(discovery: ComputeDiscovery): string {
  return recordDigestOf(discovery);
}

export function validateComputeGetInput(request: ComputeGetRequest): void {
  const { maxEntries, maxBytes, digests, resident = [] } = request;
  for (const [name, limit] of Object.entries({ maxEntries, maxBytes })) {
    if (Number.isSafeInteger(limit) && limit > 0) continue;
    throw new TypeError(`${name} must be a positive safe integer.`);
  }
  if (digests.length > MAX_IDENTITIES || resident.length > MAX_IDENTITIES) {
    throw new TypeError(
      `Compute fetch identity lists may contain at most ${MAX_IDENTITIES} entries.`,
    );
  }
}

/** An entry that a store has, before its bytes are read. */
export interface FoundEntry {
  readonly byteLength: number;
  /** Gives nothing for an entry that turns out to be damaged. */
  read(): ComputeStoreEntry | undefined | Promise<ComputeStoreEntry | undefined>;
}

/** Walks through the digests that are asked for, and answers with what fits. */
export async function answerComputeGet(
  { digests, resident, maxEntries, maxBytes }: ComputeGetRequest,
  discovered: readonly ActionDigest[],
  find: (digest: ActionDigest) => FoundEntry | 'poisoned' | undefined,
): Promise<Extract<ComputeGetAnswer, { readonly status: 'ok' }>> {
  const entries: ComputeStoreEntry[] = [];
  const omitted: ComputeOmission[] = [];
  let room = maxBytes;
  const wanted = new Set([...digests, ...discovered]).difference(new Set(resident));
  for (const digest of wanted) {
    const found = find(digest);
    if (found === 'poisoned') {
      omitted.push({ digest, reason: found });
    } else if (found && (entries.length >= maxEntries || found.byteLength > room)) {
      omitted.push({ digest, reason: 'budget' });
    } else {
      const entry = await found?.read();
      if (entry) entries.push(entry);
      else omitted.push({ digest, reason: 'missing' });
      room -= entry?.bytes.length ?? 0;
    }
  }
  return { status: 'ok', entries, omitted };
}

export interface AdmittedPut {
  /** The request's entries in their order, each once. */
  readonly entries: readonly ComputeStoreEntry[];
  /** Actions for which the request itself brings several results: none of them can be trusted. */
  readonly diverging: ReadonlySet<ActionDigest>;
}

/** Whether the bytes are what their digest says is checked where they are read. */
export function admitComputePut({ entries }: ComputePutRequest): AdmittedPut {
  if (entries.length > MAX_IDENTITIES) {
    throw new TypeError(`A compute store takes at most ${MAX_IDENTITIES} entries at once.`);
  }
  for (const entry of entries) {
    if (digestAction(entry) !== entry.actionDigest) {
      throw new TypeError("An entry's action digest isn't that of its action.");
    }
    for (const value of [entry.contentDigest, ...(entry.requiredContent ?? [])]) {
      contentDigest({ value });
    }
  }
  const distinct = normalizeValidatedComputeEntries(entries);
  const met = new Set<ActionDigest>();
  const diverging = new Set<ActionDigest>();
  for (const { actionDigest } of distinct) {
    if (met.has(actionDigest)) diverging.add(actionDigest);
    met.add(actionDigest);
  }
  return {
    entries: distinct.filter(({ actionDigest }) => !diverging.has(actionDigest)),
    diverging,
  };
}

/** Keeps the first of entries that say the same. */
export function normalizeValidatedComputeEntries(
  entries: readonly ComputeStoreEntry[],
): readonly ComputeStoreEntry[] {
  const distinct = new Map<string, ComputeStoreEntry>();
  for (const entry of entries) {
    const { actionDigest, contentDigest: content, mediaType, determinism } = entry;
    const required = (entry.requiredContent ?? []).toSorted();
    const identity = canonicalJson([actionDigest, content, mediaType, determinism, required]);
    if (!distinct.has(identity)) distinct.set(identity, entry);
  }
  return [...distinct.values()];
}
