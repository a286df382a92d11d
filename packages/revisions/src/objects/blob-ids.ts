import type { ObjectFormat } from '../contract/port.ts';
import { createDigest, type Digest } from './object-format.ts';
import { createPace } from './pace.ts';

/** The known ids by the very bytes, which never change once a tree holds them. */
const known = new WeakMap<Uint8Array, Partial<Record<ObjectFormat, string>>>();

/** Git's id of a file's content. A large content holds the thread; `createBlobHashing` doesn't. */
export function blobOid(content: Uint8Array, format: ObjectFormat): string {
  const found = known.get(content)?.[format];
  if (found) return found;
  const digest = beginBlob(content.length, format);
  digest.update(content);
  return recordBlobOid(content, format, digest.finish().toString('hex'));
}

/** Notes an id that somebody else has computed for these bytes. */
export function recordBlobOid(content: Uint8Array, format: ObjectFormat, oid: string): string {
  known.getOrInsertComputed(content, () => ({}))[format] = oid;
  return oid;
}

function isBlobOidKnown(content: Uint8Array, format: ObjectFormat): boolean {
  return known.get(content)?.[format] !== undefined;
}

function beginBlob(length: number, format: ObjectFormat): Digest {
  const digest = createDigest(format);
  digest.update(`blob ${length}\0`);
  return digest;
}

/** The id of a content that is read piece by piece. */
export async function blobOidOf(
  pieces: AsyncIterable<Uint8Array>,
  length: number,
  format: ObjectFormat,
): Promise<string> {
  const digest = beginBlob(length, format);
  for await (const piece of pieces) digest.update(piece);
  return digest.finish().toString('hex');
}

/** Takes less than a millisecond, so it needs no pauses of its own. */
const hashRunBytes = 1024 * 1024;

/** Computes ids of many or large contents and lets other work of the thread go on in between. */
export function createBlobHashing() {
  const pace = createPace();
  return {
    async blobOid(content: Uint8Array, format: ObjectFormat): Promise<string> {
      if (content.length <= hashRunBytes || isBlobOidKnown(content, format)) {
        const oid = blobOid(content, format);
        await pace();
        return oid;
      }
      const digest = beginBlob(content.length, format);
      for (let start = 0; start < content.length; start += hashRunBytes) {
        digest.update(content.subarray(start, start + hashRunBytes));
        await pace();
      }
      return recordBlobOid(content, format, digest.finish().toString('hex'));
    },
  };
}
