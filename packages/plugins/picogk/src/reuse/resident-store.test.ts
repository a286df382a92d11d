/*
 * Runs the resident store with small limits to show eviction, refusal and clearing. Entries are
 * built from a sphere's radius, which sets the action, and a text, which sets the stored body, so
 * a test can vary either alone. Most expectations go through import and export, while the entries
 * map shows what is held and in which order.
 */
import type { ComputeStoreEntry } from '@zorlen/runtime';
import { digestAction, digestContent } from '@zorlen/runtime/compute';
import { expect, test } from 'vitest';
import { makeEnvelope, sphereAction } from '../fixtures/results.ts';
import { createCanonicalFragments } from './actions.ts';
import { createPicogkComputeReuse } from './resident-store.ts';

const identity = {
  producer: { id: 'picogk', version: '1', implementationAssets: [] },
  environment: { platform: 'played' },
};
const { signal } = new AbortController();

const open = (limits: object = {}) =>
  createPicogkComputeReuse({
    ...identity,
    maxEncodedBytes: 100_000,
    maxNativeBytes: 100,
    maxEntries: 3,
    ...limits,
  });

async function entryOf(
  radius: number,
  text = 'field',
  made = identity,
): Promise<ComputeStoreEntry> {
  const { action } = sphereAction(radius, createCanonicalFragments(made));
  const bytes = makeEnvelope('vdb', Buffer.from(text));
  return {
    action,
    actionDigest: digestAction({ action }),
    contentDigest: await digestContent({ bytes }),
    mediaType: 'x',
    determinism: 'byte-exact',
    bytes,
  };
}

test('results are kept until newer ones need their place', async () => {
  const store = open();
  const entries = await Promise.all([1, 2, 3, 4].map((radius) => entryOf(radius)));
  const digests = entries.map(({ actionDigest }) => actionDigest);
  expect(await store.importEntries({ entries, signal })).toEqual({
    imported: digests,
    omitted: [],
  });
  const exported = await store.exportEntries({ digests, signal });
  // The fourth entry pushes out the first, which still counts as imported because it was stored
  // when its turn came.
  expect(exported.omitted).toEqual([digests[0]]);
  expect(exported.entries[0]).toMatchObject({ bytes: entries[1]!.bytes, mediaType: 'x' });

  expect(store.store(entries[1]!)).toBe(true);
  // Radius 2 is already held with other content, so the known result stays and the new one is
  // turned away.
  expect(store.store(await entryOf(2, 'another field'))).toBe(false);
  expect([...store.entries.keys()]).toEqual(digests.slice(1));
  expect(open({ maxEntries: 0 }).store(entries[0]!)).toBe(false);
  const small = open({ maxEncodedBytes: 1000 });
  // The body alone fills the limit of 1000, and the envelope's header comes on top.
  expect(small.store(await entryOf(1, 'x'.repeat(1000)))).toBe(false);
  for (const entry of entries) expect(small.store(entry)).toBe(true);
  // Three envelopes of 69 bytes would fit in 1000; it is the text of their actions, charged as
  // well, that forces eviction.
  expect(small.entries.size).toBeLessThan(3);
});

test('results of other kernels, and damaged ones, are left out', async () => {
  const store = open();
  const entry = await entryOf(1);
  const foreign = await entryOf(1, 'field', { ...identity, environment: { platform: 'other' } });
  const other = await entryOf(2);
  // Byte 66 is the third of the body, after the 64-byte header, so the digest in the envelope no
  // longer matches.
  const damaged = { ...entry, bytes: entry.bytes.with(66, 0) };
  const misnamed = { ...entry, actionDigest: other.actionDigest };
  // The null action must count as one more omitted entry and not make the whole import reject.
  const entries = [foreign, damaged, misnamed, { ...entry, action: null as never }];
  const { imported, omitted } = await store.importEntries({ entries, signal });
  expect([imported.length, omitted.length]).toEqual([0, 4]);
  expect(await store.valid(entry)).toBe(true);
});

test('an import that a clearing overtakes leaves nothing behind', async () => {
  const store = open();
  const entries = [await entryOf(1), await entryOf(2)];
  // The import is not awaited yet: it has noted its generation and waits on a digest when the
  // clearing runs.
  const importing = store.importEntries({ entries, signal });
  await store.clear({ generation: 2 });
  expect(await importing).toEqual({
    imported: [],
    omitted: entries.map(({ actionDigest }) => actionDigest),
  });
  expect(store.entries.size).toBe(0);
});
