/*
 * Hashes bytes into content digests, and narrows unknown values to one of three kinds of digest.
 * The narrowing looks at the form alone: a value comes back as it was, or a TypeError says what it
 * should look like. Hashing is asynchronous so that a large content doesn't hold the thread until
 * it is done.
 */
import { createHash } from 'node:crypto';
import { setImmediate as breathe } from 'node:timers/promises';
import { contentDigestOf, isContentDigest, type ContentDigest } from '@zorlen/core';
import type { ActionDigest, SceneDigest } from '../contracts/compute.ts';

const SLICE_BYTES = 4 * 1024 * 1024; // hashed in about 4 ms, which no operation notices

/** Names the bytes. Between the slices of a large content the thread does what has become urgent. */
export async function digestContent({
  bytes,
}: {
  readonly bytes: Uint8Array;
}): Promise<ContentDigest> {
  if (bytes.length <= SLICE_BYTES) return contentDigestOf(bytes);
  const hash = createHash('sha256');
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    // The view copies nothing, and the last one ends with the content: 5 MiB are hashed as 4 and
    // 1. Other code runs between slices, so the caller must leave the bytes unchanged until the
    // promise settles.
    hash.update(bytes.subarray(start, start + SLICE_BYTES));
    await breathe();
  }
  return `sha256:${hash.digest('hex')}`;
}

interface DigestText {
  readonly value: unknown;
  /** What a refusal calls the value. */
  readonly name?: string;
}

export function contentDigest({ value, name = 'The content digest' }: DigestText): ContentDigest {
  if (isContentDigest(value)) return value;
  throw new TypeError(`${name} must be "sha256:" and 64 lower-case hexadecimal digits.`);
}

export function actionDigest({ value, name = 'The action digest' }: DigestText): ActionDigest {
  return prefixedDigest('action-sha256:', value, name);
}

export function sceneDigest({ value, name = 'The scene digest' }: DigestText): SceneDigest {
  return prefixedDigest('scene-sha256:', value, name);
}

function prefixedDigest<Prefix extends string>(
  prefix: Prefix,
  value: unknown,
  name: string,
): `${Prefix}${string}` {
  if (typeof value === 'string' && value.startsWith(prefix)) {
    // Upper-case digits are refused, so a hash has one spelling and digests can be compared as
    // strings.
    if (/^[0-9a-f]{64}$/.test(value.slice(prefix.length))) return value as `${Prefix}${string}`;
  }
  throw new TypeError(`${name} must be "${prefix}" and 64 lower-case hexadecimal digits.`);
}
