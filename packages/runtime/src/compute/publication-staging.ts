/*
 * Contents are held in memory under a byte limit, each with a count of its writes. A write of a
 * known digest only raises the count, and release lowers it until the content goes. When room is
 * short, a new content pushes out the oldest ones.
 */
import type { ContentDigest } from '@zorlen/core';
import type { ContentStore } from './store-contract.ts';

/** Holds contents until the record that needs them is published. */
export interface PublicationStaging extends ContentStore {
  /** The array that was written, not a copy. */
  peek(digest: ContentDigest): Uint8Array | undefined;
  /** Ends one write of each content, which goes with its last one. */
  release(digests: Iterable<ContentDigest>): void;
  heldBytes(): number;
}

interface StagedContent {
  readonly bytes: Uint8Array;
  writers: number;
}

export function createPublicationStaging(maxBytes: number): PublicationStaging {
  const staged = new Map<ContentDigest, StagedContent>(); // the oldest first
  // This is the sum of the staged lengths, so each change of the map has to change it too.
  let held = 0;
  let evictions = 0;

  const remove = (digest: ContentDigest, { bytes }: StagedContent): void => {
    staged.delete(digest);
    held -= bytes.length;
  };

  return {
    async read({ digest, signal }) {
      signal?.throwIfAborted();
      const content = staged.get(digest);
      return content ? { status: 'hit', bytes: new Uint8Array(content.bytes) } : { status: 'miss' };
    },
    async write({ digest, bytes, signal }) {
      signal?.throwIfAborted();
      const known = staged.get(digest);
      if (known) {
        known.writers += 1;
        return { status: 'existing' };
      }
      // This must come before the eviction, or a content that can never fit would first push out
      // everything else.
      if (bytes.length > maxBytes) return { status: 'rejected', reason: 'entry-too-large' };
      // With a limit of 10 and contents of 4 and 5 held, a write of 3 would make 12, so the 4 goes
      // and 8 are held.
      for (const oldest of staged) {
        if (held + bytes.length <= maxBytes) break;
        remove(...oldest);
        evictions += 1;
      }
      staged.set(digest, { bytes, writers: 1 });
      held += bytes.length;
      return { status: 'stored' };
    },
    peek: (digest) => staged.get(digest)?.bytes,
    release(digests) {
      for (const digest of digests) {
        const content = staged.get(digest);
        // The content may have been evicted or cleared since it was written.
        if (!content) continue;
        content.writers -= 1;
        if (content.writers === 0) remove(digest, content);
      }
    },
    heldBytes: () => held,
    maintenance: {
      status: 'supported',
      async inspect({ signal } = {}) {
        signal?.throwIfAborted();
        // Only evictions for room are counted; release and clear don't add to them, and clear
        // doesn't reset them.
        const statistics = { entries: staged.size, bytes: held, hits: 0, misses: 0, evictions };
        return { status: 'supported', statistics };
      },
      async clear({ signal } = {}) {
        signal?.throwIfAborted();
        staged.clear();
        held = 0;
        return { status: 'cleared' };
      },
    },
  };
}
