/*
 * Cuts the contents of a put into messages for the channel and joins them at the other end. Each
 * piece names its content, that content's full size and its own position, so the first to arrive
 * is enough to make the whole buffer, and the rest are copied into it.
 */
import type { ContentDigest } from '@zorlen/core';
import type { ComputeStoreEntry } from '@zorlen/runtime/compute';
import type { ArgumentsFor, ContentPiece } from './channel-protocol.ts';

const MESSAGE_BYTES = 1024 * 1024; // crosses in about a millisecond

/** More at once would endanger the store's process. */
const MAX_PUT_BYTES = 512 * 1024 * 1024;

/** The entries' contents, a message at a time. The pieces are copies, which may be moved. */
export function* piecesOf(entries: readonly ComputeStoreEntry[]): Generator<ContentPiece[]> {
  let pieces: ContentPiece[] = [];
  let room = MESSAGE_BYTES;
  for (const { contentDigest: digest, bytes: content } of entries) {
    let position = 0;
    // Runs once even for an empty content, whose piece of no bytes lets joinTo find it.
    do {
      // Contents share messages: 700,000 and 500,000 bytes become one message of 700,000 + 348,576
      // and one of 151,424.
      const bytes = new Uint8Array(content.subarray(position, position + room));
      pieces.push({ digest, size: content.length, position, bytes });
      position += bytes.length;
      room -= bytes.length;
      // Room left means that the content has ended; continue goes on to the loop's condition.
      if (room > 0) continue;
      yield pieces;
      pieces = [];
      room = MESSAGE_BYTES;
    } while (position < content.length);
  }
  if (pieces.length > 0) yield pieces;
}

/** Puts the contents of one put together again. */
export class ArrivingContents {
  readonly #contents = new Map<ContentDigest, Uint8Array>();
  #bytes = 0;

  take(pieces: readonly ContentPiece[]): void {
    for (const { digest, size, position, bytes } of pieces) {
      let content = this.#contents.get(digest);
      if (!content) {
        // A content that several entries share counts once, and the limit is checked before its
        // buffer is made.
        this.#bytes += size;
        if (this.#bytes > MAX_PUT_BYTES) {
          throw new RangeError(`A compute store takes at most ${MAX_PUT_BYTES} bytes at once.`);
        }
        content = new Uint8Array(size);
        this.#contents.set(digest, content);
      }
      content.set(bytes, position);
    }
  }

  joinTo(entries: ArgumentsFor<'put'>['entries']): ComputeStoreEntry[] {
    return entries.map((entry) => {
      const bytes = this.#contents.get(entry.contentDigest);
      if (!bytes) throw new TypeError("An entry's content was not sent.");
      return { ...entry, bytes };
    });
  }
}
