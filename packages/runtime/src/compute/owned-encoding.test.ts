/*
 * These tests pin down what ownEncodedContent copies, what it merges and what it refuses. They
 * cover repeated memory ranges, leaves with vouched digests, and the limits on bytes and entries
 * at their exact edges.
 */
import { expect, test } from 'vitest';
import type { ComputeEncoding } from '../contracts/compute.ts';
import { digestContent } from './digests.ts';
import { bytesOf } from './fixtures/computations.ts';
import { MAX_CLOSURE_BYTES, ownEncodedContent } from './owned-encoding.ts';

const own = (encoded: ComputeEncoding) => ownEncodedContent(encoded, new AbortController().signal);

const leaves = (count: number) => Array.from({ length: count }, (_, index) => bytesOf(`${index}`));

test('one piece of memory is owned once, and later changes of it are not seen', async () => {
  const buffer = bytesOf('roottwinleaf');
  const root = buffer.subarray(0, 4);
  const [twin, leaf] = [buffer.subarray(4, 8), buffer.subarray(8)];
  const copyOfRoot = bytesOf('root');
  // The second twin and the root among the leaves are ranges already met, so they are skipped
  // before any copy. The copy of the root is other memory and drops out later, because its digest
  // equals the root's.
  const owning = own({ bytes: root, content: [twin, leaf, twin, root, copyOfRoot] });
  // The buffer is zeroed before the promise is awaited, so this passes only if all copies are made
  // before the function first waits.
  buffer.fill(0);
  const owned = await owning;
  expect(owned).toEqual({
    bytes: bytesOf('root'),
    digest: await digestContent({ bytes: bytesOf('root') }),
    content: new Map([
      [await digestContent({ bytes: bytesOf('twin') }), bytesOf('twin')],
      [await digestContent({ bytes: bytesOf('leaf') }), bytesOf('leaf')],
    ]),
  });
});

test('leaves whose digest the codec vouches for are taken as they are', async () => {
  const leaf = bytesOf('leaf');
  const digest = await digestContent({ bytes: leaf });
  const { content } = await own({ bytes: bytesOf('root'), content: [leaf], digests: [digest] });
  // Identity is compared here, not content: a vouched leaf is not copied.
  expect(content.get(digest)).toBe(leaf);
});

test('as much as may be stored together is taken, and no more', async () => {
  // The root alone fills the byte limit, so in the table below a single leaf of one byte is
  // already too much.
  const root = new Uint8Array(MAX_CLOSURE_BYTES);
  expect((await own({ bytes: root, content: [] })).bytes).toHaveLength(MAX_CLOSURE_BYTES);
  // With the root, 4095 leaves make 4096 entries, which is the limit; 4096 leaves are one too
  // many.
  expect((await own({ bytes: bytesOf('root'), content: leaves(4095) })).content.size).toBe(4095);

  const shared = new Uint8Array(new SharedArrayBuffer(4));
  for (const [message, encoded] of [
    [
      'Codec content exceeds the publication budget.',
      { bytes: bytesOf('root'), content: leaves(4096) },
    ],
    ['Codec content exceeds the transient ownership budget.', { bytes: root, content: leaves(1) }],
    ['Codec output must contain byte arrays.', shared],
    ['Codec output must contain byte arrays.', 'text' as never],
    [
      'Codec content must contain byte arrays.',
      { bytes: bytesOf('root'), content: ['leaf' as never] },
    ],
    [
      'Codec content must be backed by a plain byte buffer.',
      { bytes: bytesOf('root'), content: [shared] },
    ],
    [
      'Codec digests must match leaves.',
      { bytes: bytesOf('root'), content: leaves(1), digests: [] },
    ],
  ] satisfies [string, ComputeEncoding][]) {
    await expect(own(encoded), message).rejects.toThrow(message);
  }
});
