import { isContentDigest, type ContentDigest } from '@zorlen/core';
import type { ComputeEncoding } from '../contracts/compute.ts';
import { digestContent } from './digests.ts';

/** What one publication may hold in memory: the root and its leaves together. */
export const MAX_CLOSURE_BYTES = 64 * 1024 * 1024;
/** The root counts too. */
export const MAX_CLOSURE_ENTRIES = 4096;

/** A codec's output that nobody else changes any more. */
export interface OwnedEncoding {
  readonly bytes: Uint8Array;
  readonly digest: ContentDigest;
  /** The leaves in the order in which they were met, each once, and never the root. */
  readonly content: ReadonlyMap<ContentDigest, Uint8Array>;
}

/** Copies what the codec may still change, after making sure that it isn't too much. */
export async function ownEncodedContent(
  encoded: ComputeEncoding,
  signal: AbortSignal,
): Promise<OwnedEncoding> {
  signal.throwIfAborted();
  const { root, leaves, digests } = partsOf(encoded);
  const owned = distinctRanges(root, leaves).map((index): OwnedLeaf => {
    const bytes = leaves[index]!;
    const digest = digests?.[index];
    return digest ? { bytes, digest } : { bytes: new Uint8Array(bytes) };
  });
  const bytes = new Uint8Array(root);
  const digest = await digestContent({ bytes });
  signal.throwIfAborted();
  return { bytes, digest, content: await internLeaves(owned, digest, signal) };
}

interface OwnedLeaf {
  readonly bytes: Uint8Array;
  /** The leaf's digest, where the codec vouches for it. */
  readonly digest?: ContentDigest;
}

interface EncodedParts {
  readonly root: Uint8Array;
  readonly leaves: readonly Uint8Array[];
  readonly digests?: readonly ContentDigest[] | undefined;
}

function partsOf(encoded: ComputeEncoding): EncodedParts {
  if (encoded instanceof Uint8Array) {
    if (isPlainBytes(encoded)) return { root: encoded, leaves: [] };
    throw new TypeError('Codec output must contain byte arrays.');
  }
  const { bytes: root, content: leaves, digests } = encoded;
  if (!isPlainBytes(root) || !Array.isArray(leaves)) {
    throw new TypeError('Codec output must contain byte arrays.');
  }
  if (root.length > MAX_CLOSURE_BYTES || leaves.length + 1 > MAX_CLOSURE_ENTRIES) {
    throw new RangeError('Codec content exceeds the publication budget.');
  }
  if (digests && !(digests.length === leaves.length && digests.every(isContentDigest))) {
    throw new TypeError('Codec digests must match leaves.');
  }
  return { root, leaves, digests };
}

function isPlainBytes(value: unknown): value is Uint8Array<ArrayBuffer> {
  return value instanceof Uint8Array && value.buffer instanceof ArrayBuffer;
}

/** The leaves that aren't the same piece of memory as the root or an earlier leaf. */
function distinctRanges(root: Uint8Array, leaves: readonly Uint8Array[]): number[] {
  const met = new Map<ArrayBufferLike, Set<string>>();
  const isNew = ({ buffer, byteOffset, byteLength }: Uint8Array): boolean => {
    const ranges = met.get(buffer) ?? new Set();
    met.set(buffer, ranges);
    const { size } = ranges;
    return ranges.add(`${byteOffset} ${byteLength}`).size > size;
  };
  isNew(root);
  let total = root.length;
  const distinct: number[] = [];
  for (const [index, leaf] of leaves.entries()) {
    if (!(leaf instanceof Uint8Array)) {
      throw new TypeError('Codec content must contain byte arrays.');
    }
    if (!isPlainBytes(leaf)) {
      throw new TypeError('Codec content must be backed by a plain byte buffer.');
    }
    if (!isNew(leaf)) continue;
    total += leaf.length;
    if (total > MAX_CLOSURE_BYTES) {
      throw new RangeError('Codec content exceeds the transient ownership budget.');
    }
    distinct.push(index);
  }
  return distinct;
}

async function internLeaves(
  leaves: readonly OwnedLeaf[],
  root: ContentDigest,
  signal: AbortSignal,
): Promise<OwnedEncoding['content']> {
  const content = new Map<ContentDigest, Uint8Array>();
  for (const { bytes, digest: vouched } of leaves) {
    const digest = vouched ?? (await digestContent({ bytes }));
    signal.throwIfAborted();
    if (digest !== root && !content.has(digest)) content.set(digest, bytes);
  }
  return content;
}
