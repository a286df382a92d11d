/*
 * Holds computed results in a Map under their action digests, within a limit on entries and one on
 * bytes. An import passes each entry through valid and then store; store itself checks only
 * identity and room, so whoever calls it directly must have validated the entry. The map, the
 * running byte total and the generation counter live in one closure and must change together.
 * Clearing raises the generation, by which an import still under way learns that its work is void.
 */
import { canonicalJson, type JsonValue } from '@zorlen/core';
import type {
  ActionDigest,
  CanonicalAction,
  ComputeProducer,
  ComputeStoreEntry,
  ResidentComputeStore,
} from '@zorlen/runtime';
import { canonicalizeComputeAction, digestAction, digestContent } from '@zorlen/runtime/compute';
import { actionNamespace, createCanonicalFragments, validateComputeAction } from './actions.ts';
import { decodeStoredEnvelope } from './envelope.ts';

export interface PicogkComputeReuseOptions {
  readonly producer: ComputeProducer;
  readonly environment: JsonValue;
  /** The most bytes for one entry as for all of them. */
  readonly maxEncodedBytes: number;
  /**
   * Bounds the allowance that a single envelope may claim; it is not summed over the entries.
   */
  readonly maxNativeBytes: number;
  readonly maxEntries: number;
}

/** Results of voxel operations in memory, the oldest first. */
export interface PicogkComputeReuse extends ResidentComputeStore {
  /** Whether the entry is one of this very kernel, and whole. */
  valid(entry: ComputeStoreEntry): Promise<boolean>;
  /** Keeps an entry that is valid. False when it is too large, or when another result is known. */
  store(entry: ComputeStoreEntry): boolean;
  /**
   * The live map itself, so it changes with later stores and clearings.
   */
  readonly entries: ReadonlyMap<ActionDigest, ComputeStoreEntry>;
}

export function createPicogkComputeReuse({
  maxEncodedBytes,
  maxNativeBytes,
  maxEntries,
  ...identity
}: PicogkComputeReuseOptions): PicogkComputeReuse {
  const fragments = createCanonicalFragments(identity);
  const entries = new Map<ActionDigest, ComputeStoreEntry>();
  let heldBytes = 0;
  let generation = 0;

  const isOwn = ({ namespace, producer, environment }: CanonicalAction) =>
    namespace === actionNamespace &&
    canonicalJson(createCanonicalFragments({ producer, environment })) === canonicalJson(fragments);

  const evictOldest = () => {
    // A Map iterates in order of insertion, so its first value is the oldest. Neither a lookup nor
    // a repeated store moves an entry back.
    const [oldest] = entries.values();
    if (!oldest) return;
    entries.delete(oldest.actionDigest);
    // The charge is computed anew from the stored entry, so it must equal what store added, or the
    // total would drift.
    heldBytes -= chargeOf(oldest);
  };

  const valid: PicogkComputeReuse['valid'] = async ({
    action,
    actionDigest,
    contentDigest,
    bytes,
  }) => {
    // The action check and the envelope decoder refuse by throwing, which here becomes a plain
    // false.
    try {
      const family = validateComputeAction(action);
      const limits = { maximumEncoded: maxEncodedBytes, maximumNative: maxNativeBytes };
      decodeStoredEnvelope({ bytes, family, ...limits });
      return (
        isOwn(action) &&
        digestAction({ action }) === actionDigest &&
        (await digestContent({ bytes })) === contentDigest
      );
    } catch {
      return false;
    }
  };

  const store: PicogkComputeReuse['store'] = (entry) => {
    const known = entries.get(entry.actionDigest);
    if (known) return known.contentDigest === entry.contentDigest;
    const charge = chargeOf(entry);
    // Both cases must leave before the loop below: with no entries left to evict, the store would
    // still count as full and the loop would never end.
    if (maxEntries === 0 || charge > maxEncodedBytes) return false;
    const isFull = () => entries.size >= maxEntries || heldBytes + charge > maxEncodedBytes;
    while (isFull()) evictOldest();
    // The round trip through canonical text gives the store an action object of its own, which the
    // caller's later changes do not reach.
    const action = JSON.parse(canonicalizeComputeAction(entry.action)) as CanonicalAction;
    entries.set(entry.actionDigest, { ...entry, action, bytes: entry.bytes.slice() });
    heldBytes += charge;
    return true;
  };

  return {
    entries,
    valid,
    store,

    async importEntries({ entries: offered, signal }) {
      const started = generation;
      const imported: ActionDigest[] = [];
      const omitted: ActionDigest[] = [];
      for (const entry of offered) {
        signal.throwIfAborted();
        const isValid = await valid(entry);
        signal.throwIfAborted();
        // The check follows the await, and nothing is awaited between it and store, so no clearing
        // can slip in between. What this import stored earlier went with the clearing, hence the
        // whole offer is reported as omitted.
        if (generation !== started) {
          return { imported: [], omitted: offered.map(({ actionDigest }) => actionDigest) };
        }
        // A valid entry may still be omitted, when it is too large or another result is held under
        // its digest.
        (isValid && store(entry) ? imported : omitted).push(entry.actionDigest);
      }
      return { imported, omitted };
    },

    async exportEntries({ digests, signal }) {
      signal.throwIfAborted();
      return {
        entries: digests.flatMap((digest) => {
          const entry = entries.get(digest);
          if (!entry) return [];
          const { action, bytes, mediaType, determinism } = entry;
          return [{ action, bytes, mediaType, determinism }];
        }),
        omitted: digests.filter((digest) => !entries.has(digest)),
      };
    },

    clear() {
      generation += 1;
      entries.clear();
      heldBytes = 0;
    },
  };
}

/** The memory that an entry takes, its action included. */
function chargeOf({ action, bytes, mediaType, determinism }: ComputeStoreEntry): number {
  return (
    bytes.length + canonicalizeComputeAction(action).length + mediaType.length + determinism.length
  );
}
