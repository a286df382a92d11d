/*
 * Reads an open file once and derives its Git blob id, SHA-256, kind and line count from the same
 * chunks.
 */
import { createHash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import type { LandedFacts } from '@zorlen/types';
import { countLineFeeds, headBytes, seemsBinary } from '../../derived/content-facts.ts';
import { chunksOf } from '../reads/read.ts';

/** Measures a file in one reading. Answers nothing when it isn't exactly as large as expected. */
export async function measureLanded(
  file: FileHandle,
  expectedSize: number,
): Promise<LandedFacts | undefined> {
  // The size is hashed ahead of the contents, so it must be known before the first chunk comes.
  const blob = createHash('sha1').update(`blob ${expectedSize}\0`); // as Git names contents
  const sha256 = createHash('sha256');
  const head = Buffer.alloc(Math.min(headBytes, expectedSize));
  let size = 0;
  let lineFeeds = 0;
  for await (const chunk of chunksOf(file)) {
    // Here size is still this chunk's offset, and copy cuts off what goes beyond head.
    if (size < head.length) chunk.copy(head, size);
    size += chunk.length;
    if (size > expectedSize) return undefined;
    blob.update(chunk);
    sha256.update(chunk);
    lineFeeds += countLineFeeds(chunk);
  }
  if (size !== expectedSize) return undefined;
  const digests = { blobOid: blob.digest('hex'), sha256: sha256.digest('hex') };
  // Lines are one more than line feeds: "one\ntwo" has 2, an empty file 1.
  return seemsBinary(head)
    ? { contentKind: 'binary', ...digests }
    : { contentKind: 'text', lineCount: 1 + lineFeeds, ...digests };
}
