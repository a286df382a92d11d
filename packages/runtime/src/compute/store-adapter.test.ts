/*
 * Checks that records and their contents pass through the adapter to a compute store and back, and
 * that refusals and damage show up as the right status. Most tests publish through one adapter and
 * read through it or through a second one on the same session, which has a memory of its own.
 * Session methods are replaced to play a store that refuses, damages or loses entries. The last
 * test works on the staging area alone.
 */
import { expect, test } from 'vitest';
import { digestAction } from './canonical-action.ts';
import { digestContent } from './digests.ts';
import { actionOf, bytesOf } from './fixtures/computations.ts';
import { createMemoryComputeEngine } from './memory-engine.ts';
import { createPublicationStaging } from './publication-staging.ts';
import { adaptSession } from './store-adapter.ts';
import type {
  CachedActionRecord,
  ComputePutAnswer,
  ComputeStoreSession,
} from './store-contract.ts';

const action = actionOf('box');
const actionDigest = digestAction({ action });

/**
 * Anything besides readCacheBytes replaces a member of the session. Both adapters hold the same
 * session object, so a test may also change it later.
 */
async function start({
  readCacheBytes = 0,
  ...changes
}: Partial<ComputeStoreSession> & { readonly readCacheBytes?: number } = {}) {
  const { engine } = createMemoryComputeEngine();
  const session = { ...(await engine.open({ workspace: 'bracket' })), ...changes };
  let generation = 1;
  const options = {
    session,
    publications: new Map([[actionDigest, { action, determinism: 'byte-exact', generation }]]),
    liveGeneration: () => generation,
  };
  const adapter = adaptSession({ ...options, readCacheBytes });
  return {
    session,
    adapter,
    /** Another host on the same store. */
    other: adaptSession({ ...options, readCacheBytes }),
    // Only the live generation moves on. The publication source keeps generation 1, so a publish
    // after this is refused as unavailable, and the engine itself isn't emptied.
    clear: () => void (generation += 1),
    /** As the reuse service does it: the contents first. */
    async publish(
      root: string,
      leaves: readonly string[],
      change: Partial<CachedActionRecord> = {},
    ) {
      const write = async (text: string) => {
        const bytes = bytesOf(text);
        const digest = await digestContent({ bytes });
        await adapter.contentStore.write({ digest, bytes });
        return digest;
      };
      // A record lists its leaves in ascending order of digest, which needn't be the order in
      // which they were written.
      const requiredContent = (await Promise.all(leaves.map(write))).toSorted();
      const record: CachedActionRecord = {
        schemaVersion: 1,
        actionDigest,
        codec: action.codec,
        output: { digest: await write(root), size: root.length, mediaType: 'text/plain' },
        dependencies: [],
        ...(requiredContent.length > 0 && { requiredContent }),
        ...change,
      };
      return { record, published: await adapter.actionStore.publish({ record }) };
    },
  };
}

const answering = (answer: ComputePutAnswer) => start({ put: async () => answer });

for (const readCacheBytes of [0, 1024]) {
  test(`a record comes back with its contents, with ${readCacheBytes} bytes of memory`, async () => {
    const { adapter, other, publish, clear } = await start({ readCacheBytes });
    const { record, published } = await publish('root', ['lid', 'nut']);
    expect(published).toEqual({ status: 'published' });
    // Publishing lets go of the staged contents once it is done, so what is read below comes from
    // the store or the read cache.
    expect(adapter.heldBytes()).toBe(0);

    for (const { actionStore, contentStore } of [adapter, other]) {
      // The cast lets the test ask for a made-up digest as well as for real ones.
      const read = (digest: string) => contentStore.read({ digest: digest as never });
      expect(await actionStore.read({ digest: actionDigest })).toEqual({ status: 'hit', record });
      expect(await read(record.output.digest)).toEqual({ status: 'hit', bytes: bytesOf('root') });
      expect(await read(record.requiredContent![0]!)).toMatchObject({ status: 'hit' });
      expect(await read(`sha256:${'0'.repeat(64)}`)).toEqual({ status: 'miss' });
    }
    clear();
    expect(await adapter.actionStore.read({ digest: actionDigest })).toEqual({ status: 'miss' });
    expect(await publish('root', [])).toMatchObject({ published: { reason: 'unavailable' } });
  });
}

test('a record whose contents the store has given up makes way for the one stored since', async () => {
  const { adapter, session, publish } = await start({ readCacheBytes: 3 }); // only the record fits
  const { record } = await publish('root', []);
  // A second store holds another result for the same action. Borrowing its get makes the first
  // adapter's session answer as if the old entry had been replaced.
  const since = await start();
  const { record: other } = await since.publish('other', []);
  session.get = since.session.get;
  const read = () => adapter.actionStore.read({ digest: actionDigest });
  // The order matters. The remembered record is served first, then its root turns out to be gone,
  // and only after that does the next read fetch the newer record.
  expect(await read()).toEqual({ status: 'hit', record });
  expect(await adapter.contentStore.read(record.output)).toEqual({ status: 'miss' });
  expect(await read()).toEqual({ status: 'hit', record: other });
});

test('damaged contents are misses, whether of the root or of a leaf', async () => {
  for (const damaged of ['root', 'lid']) {
    for (const readCacheBytes of [0, 1024]) {
      const { session, other, publish } = await start({ readCacheBytes });
      const { record } = await publish('root', ['lid', 'nut']);
      const { get } = session;
      session.get = async (request) => {
        const answer = await get(request);
        for (const { bytes } of answer.status === 'ok' ? answer.entries : []) {
          // Length and first letter pick the entry: 'lid' and 'nut' are equally long but begin
          // differently. Flipping the lowest bit of the second byte turns 'root' into 'rnot' and
          // 'lid' into 'lhd', so the length stays right and only the digest can tell.
          if (bytes.length === damaged.length && bytes[0] === damaged.charCodeAt(0)) bytes[1]! ^= 1;
        }
        return answer;
      };
      // Reads through the other adapter, because the one that published may still remember the
      // undamaged bytes.
      const found = await other.actionStore.read({ digest: actionDigest });
      const digests = [record.output.digest, ...record.requiredContent!];
      const contents = await Promise.all(
        digests.map((digest) => other.contentStore.read({ digest })),
      );
      // One miss among the record and its contents is enough, as the damage may be noticed at
      // either step.
      expect([found, ...contents].filter(({ status }) => status === 'miss')).not.toEqual([]);
    }
  }
});

test('a publication says why it was refused, and holds nothing any more', async () => {
  // The store commits but names nothing as published. The adapter goes by that list, so this is a
  // conflict although the list of conflicts is empty.
  const committed = { status: 'committed', published: [], conflicts: [] } as const;
  // Each row has the expected reason, a host and a change to the record. The first three hosts
  // have a store that answers so; the others are refused before the store is asked. A size of 3
  // doesn't match the four bytes of 'root', and one leaf was never staged. With 4096 leaves and
  // the root there are 4097 entries, and their number is checked before the leaves are looked up,
  // hence entry-too-large instead of unavailable.
  for (const [reason, host, change] of [
    ['quota', await answering({ status: 'quota' }), {}],
    ['stale-generation', await answering({ status: 'stale-generation', generation: 2 }), {}],
    ['conflict', await answering(committed), {}],
    [
      'unavailable',
      await start(),
      {
        output: {
          digest: await digestContent({ bytes: bytesOf('root') }),
          size: 3,
          mediaType: 'text/plain',
        },
      },
    ],
    ['unavailable', await start(), { requiredContent: [`sha256:${'0'.repeat(64)}`] as const }],
    [
      'entry-too-large',
      await start(),
      { requiredContent: Array(4096).fill(`sha256:${'0'.repeat(64)}`) },
    ],
  ] as const) {
    const { published } = await host.publish('root', [], change);
    expect(published).toEqual({ status: 'rejected', reason });
    // The root was staged before the refusal, so this shows that it is let go on failure too.
    expect(host.adapter.heldBytes()).toBe(0);
  }
});

test('staged contents stay until their last writer lets go, or others need the room', async () => {
  // Four bytes of room hold one of the two three-byte contents, but not both.
  const staging = createPublicationStaging(4);
  const [lid, nut] = [bytesOf('lid'), bytesOf('nut')];
  const [first, second] = [
    await digestContent({ bytes: lid }),
    await digestContent({ bytes: nut }),
  ];
  expect(await staging.write({ digest: first, bytes: lid })).toEqual({ status: 'stored' });
  expect(await staging.write({ digest: first, bytes: lid })).toEqual({ status: 'existing' });
  // Two writes count as two holders, even though the second stored nothing new. The first release
  // therefore leaves the bytes, and the second removes them.
  staging.release([first]);
  expect(staging.peek(first)).toBe(lid);
  staging.release([first]);
  expect([staging.peek(first), staging.heldBytes()]).toEqual([undefined, 0]);

  await staging.write({ digest: first, bytes: lid });
  await staging.write({ digest: second, bytes: nut });
  // Together they would take 6 of 4 bytes, so the older one gives way although its writer hasn't
  // released it.
  expect([staging.peek(first), staging.peek(second)]).toEqual([undefined, nut]);
  // Five bytes exceed the whole room, so making others give way couldn't help.
  expect(await staging.write({ digest: first, bytes: new Uint8Array(5) })).toMatchObject({
    reason: 'entry-too-large',
  });
});
