/*
 * Joins the client and the server of the channel by a MessageChannel within one process and checks
 * what a host sees: results come back whole, reads get in between the pieces of a large put, and
 * the channel stays usable after an abort or refused input. Each test calls connect for a store, a
 * channel and an open session of its own, and the client is disposed of when the test ends.
 */
import { wrapMessagePort } from '@zorlen/rpc';
import { expect, onTestFinished, test } from 'vitest';
import { createComputeStoreChannelClient } from './channel-client.ts';
import { exposeComputeStoreChannel } from './channel-server.ts';
import { leafOf, resultOf } from './fixtures/results.ts';
import { startStore } from './fixtures/start-store.ts';

/** A kernel host's way to a store in another process. */
async function connect() {
  const { engine, control, found } = await startStore();
  const { port1, port2 } = new MessageChannel();
  const workspace = 'bracket';
  const server = exposeComputeStoreChannel({
    port: wrapMessagePort(port2),
    engine,
    workspace,
    control,
  });
  const client = createComputeStoreChannelClient(wrapMessagePort(port1));
  onTestFinished(() => client.dispose());
  // The server opens "bracket" whatever is asked for here; the client doesn't even send this name.
  const session = await client.store.open({ workspace: 'worker' });
  return { server, client, session, found };
}

const wanted = { maxEntries: 10, maxBytes: 2 ** 30, generation: 1 };

test('a host gets back what it has stored', async () => {
  const { session, client, found } = await connect();
  expect(session).toMatchObject({ generation: 1, durable: true });
  // Takes three pieces, of 1,048,576, 1,048,576 and 402,848 bytes. The few bytes of the other
  // contents fit in the third message.
  const leaf = await leafOf(new Uint8Array(2_500_000).map((_, index) => index));
  const entries = [leaf, await leafOf(''), await resultOf({ size: -0 }, 'lid', [leaf])];
  const digests = entries.map(({ actionDigest }) => actionDigest);
  expect(await session.put({ entries, generation: 1, durability: 'disposable' })).toEqual({
    status: 'committed',
    published: digests,
    conflicts: [],
  });
  expect(leaf.bytes).toHaveLength(2_500_000); // it still has its own
  expect(await session.get({ ...wanted, digests })).toEqual({ status: 'ok', entries, omitted: [] });
  expect(await found(...entries)).toHaveLength(3);

  const pin = { digests, retention: { name: 'release' }, generation: 1 };
  expect(await session.pin(pin)).toEqual({ status: 'pinned', pinned: digests });
  expect(await client.control.inspect()).toMatchObject({ entries: 3, pinnedBytes: 2_500_003 });
  // All three entries are pinned, so clearing keeps them but raises the generation. The next read
  // still asks for generation 1 and is stale.
  expect(await client.control.clear()).toMatchObject({ generation: 2, retained: 3 });
  expect(await session.get({ ...wanted, digests })).toMatchObject({ status: 'stale-generation' });
  void session.close();
  // Refused by the client's own flag; the release below gets through, since it doesn't look at the
  // flag.
  await expect(session.get({ ...wanted, digests })).rejects.toThrow('session is closed');
  expect(await session.release(pin)).toEqual({ status: 'released' });
});

test('a read is answered while a large result is on its way', async () => {
  const { session } = await connect();
  const small = await resultOf('small', 'small');
  await session.put({ entries: [small], generation: 1, durability: 'disposable' });
  const ended: string[] = [];
  // Needs 39 messages, and each waits for its answer, so a read has many gaps to slip into.
  const entries = [await resultOf('large', new Uint8Array(40_000_000))];
  const storing = session
    .put({ entries, generation: 1, durability: 'disposable' })
    .then(() => ended.push('stored'));
  await new Promise((resolve) => setTimeout(resolve, 5)); // now it is under way
  await session.get({ ...wanted, digests: [small.actionDigest] });
  ended.push('read');
  await storing;
  expect(ended).toEqual(['read', 'stored']);
});

test('an abort ends what is on its way, and the next request works', async () => {
  const { session, found } = await connect();
  const [large, small] = [
    await resultOf('large', new Uint8Array(9_000_000)),
    await resultOf('small', 'small'),
  ];
  const controller = new AbortController();
  // By the time put returns its promise, the first of nine messages is on its way, so the abort
  // meets a call that has begun.
  const storing = session.put({
    entries: [large],
    generation: 1,
    durability: 'disposable',
    signal: controller.signal,
  });
  controller.abort('interrupted');
  await expect(storing).rejects.toBe('interrupted');
  await session.put({ entries: [small], generation: 1, durability: 'disposable' });
  expect(await found(large, small)).toEqual(['small']);
});

test('a host that sends nonsense hears of it, and one without a store too', async () => {
  const { session, server } = await connect();
  const small = await resultOf('small', 'small');
  const put = (entry: object) =>
    session.put({ entries: [{ ...small, ...entry }], generation: 1, durability: 'disposable' });
  // Fails at the first message already, since the pieces carry the digest too and the protocol
  // checks it there.
  await expect(put({ contentDigest: 'sha256:0' })).rejects.toMatchObject({
    code: 'WIRE_VALIDATION_FAILED',
  });
  // An empty record passes the protocol's check of an action, and so does any string as its
  // digest; these two are refused further on.
  await expect(put({ action: {} })).rejects.toThrow();
  await expect(put({ actionDigest: 'small' })).rejects.toThrow("isn't that of its action");
  expect(await put({})).toMatchObject({ status: 'committed' });
  server.dispose('the store ends');
  await expect(put({})).rejects.toMatchObject({ code: 'CHANNEL_CLOSED' });
});
