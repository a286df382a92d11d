/*
 * Runs the store against real database files, through the session for results and the control for
 * clearing, collecting and counting. A clear moves a fresh store from generation 1 to 2, and the
 * fixture's helpers go on asking for 1 unless told otherwise, so tests that store after a clear
 * call the session with generation 2 themselves. Expected byte counts are the summed lengths of
 * the results' contents.
 */
import { statSync } from 'node:fs';
import { expect, test } from 'vitest';
import { leafOf, resultOf } from './fixtures/results.ts';
import { databaseIn, expectConsistency, startStore } from './fixtures/start-store.ts';

test('results are there again after a restart, exactly as they were', async () => {
  const { directory, put, dispose } = await startStore();
  const leaf = await leafOf(new Uint8Array(3_000_000).fill(7));
  // JSON.stringify would turn -0 into 0, and toEqual tells the two apart, so the action has to
  // come back exactly.
  const result = await resultOf({ size: -0 }, 'root', [leaf]);
  expect(await put(leaf, result)).toEqual({
    status: 'committed',
    published: [leaf.actionDigest, result.actionDigest],
    conflicts: [],
  });
  await dispose();

  const { get, control } = await startStore({ directory });
  expect(await get([result, leaf])).toEqual({ status: 'ok', entries: [result, leaf], omitted: [] });
  // 3,000,000 bytes of the leaf and 4 of 'root'. The generation is still 1, since a restart clears
  // nothing.
  expect(await control.inspect()).toEqual({
    entries: 2,
    logicalBytes: 3_000_004,
    pinnedBytes: 0,
    pendingBytes: 0,
    generation: 1,
    physicalBytes: { status: 'measured', bytes: expect.any(Number) },
  });
  expectConsistency(directory);
});

test('workspaces have nothing in common, their hosts everything', async () => {
  const { engine, put, found } = await startStore();
  const result = await resultOf('lid', 'lid');
  await put(result);
  const ask = async (workspace: string) => {
    const session = await engine.open({ workspace });
    const digests = [result.actionDigest];
    return session.get({ digests, maxEntries: 1, maxBytes: 100, generation: 1 });
  };
  expect(await ask('bracket')).toMatchObject({ entries: [result] });
  // The file is named by a hash of the workspace, so the dots and the slash lead to no other
  // folder, just to another, empty database.
  expect(await ask('../bracket')).toMatchObject({ entries: [], omitted: [{ reason: 'missing' }] });
  expect(await found(result)).toEqual(['lid']);
});

test('a read does not wait until a large result is stored', async () => {
  const { put, found } = await startStore();
  const small = await resultOf('small', 'small');
  await put(small);
  const ended: string[] = [];
  const storing = put(await resultOf('large', new Uint8Array(40_000_000))).then(() =>
    ended.push('stored'),
  );
  // Without the pause the read could be over before the store has begun to write, and the order
  // below would prove nothing.
  await new Promise((resolve) => setTimeout(resolve, 5)); // now it is under way
  await found(small);
  ended.push('read');
  await storing;
  expect(ended).toEqual(['read', 'stored']);
});

test('what is cleared is gone at once, and its space when it is collected', async () => {
  const { directory, session, control, put, get, found } = await startStore();
  const large = await resultOf(
    'large',
    new Uint8Array(20_000_000).map((_, index) => index * 31),
  );
  await put(large);
  expect(await control.clear()).toEqual({ status: 'cleared', generation: 2, retained: 0 });
  // The store refuses reads and writes that name an old generation, and tells them the current
  // one.
  expect(await get([large])).toEqual({ status: 'stale-generation', generation: 2 });
  expect(await put(large)).toEqual({ status: 'stale-generation', generation: 2 });

  const small = await resultOf('small', 'small');
  // The session was opened in generation 1 but stays usable, because each request names its own
  // generation.
  await session.put({ entries: [small], generation: 2, durability: 'disposable' });
  expect(await get([large, small], { generation: 2 })).toMatchObject({ entries: [small] });
  await control.collect();
  const { physicalBytes, ...contents } = await control.inspect();
  // Only the 5 bytes of 'small' still count.
  expect(contents).toMatchObject({ entries: 1, logicalBytes: 5, pendingBytes: 0 });
  // The file held 20,000,000 bytes of content before, so a size below 1,000,000 shows that the
  // freed pages went back to the disk.
  expect(physicalBytes).toMatchObject({ bytes: expect.toSatisfy((bytes) => bytes < 1_000_000) });
  expectConsistency(directory);
  expect(await found(small)).toBe('stale-generation');
});

test('a large result takes its space on the disk once', async () => {
  const { directory, put } = await startStore();
  await put(await resultOf('large', new Uint8Array(40_000_000)));
  const database = databaseIn(directory);
  // The bytes go to the log first and reach this file with a checkpoint, which may come after the
  // put has its answer, hence the polling.
  await expect.poll(() => statSync(database).size).toBeGreaterThan(40_000_000);
  await put(await resultOf('small', 'small'));
  // Had the log kept its copy of the large result, it would be above 40,000,000 bytes here.
  expect(statSync(`${database}-wal`).size).toBeLessThan(20_000_000);
});

test('a read that is overtaken by a clear harms nothing that is stored after it', async () => {
  const { session, control, put, get } = await startStore();
  const large = await resultOf('large', new Uint8Array(40_000_000).fill(7));
  await put(large);
  // Not awaited yet, so that the clear and the second put are requested while this read may still
  // be running.
  const overtaken = get([large]);
  await control.clear();
  await session.put({ entries: [large], generation: 2, durability: 'disposable' });
  await overtaken;
  await control.collect(); // whatever the read has begun has ended then
  // The record under the same digest now belongs to generation 2, and neither the late read nor
  // the collection may take it away.
  expect(await control.inspect()).toMatchObject({ entries: 1 });
});

test('the first result of an action stays until the store is cleared', async () => {
  const { put, get, session, control } = await startStore();
  const [first, second] = [await resultOf('lid', 'first'), await resultOf('lid', 'second')];
  await put(first);
  // Both results have the action 'lid' and so the same digest: it is published when the bytes are
  // the same, and a conflict when they differ.
  const conflicts = [first.actionDigest];
  expect(await put(first)).toMatchObject({ published: conflicts });
  expect(await put(second)).toEqual({ status: 'committed', published: [], conflicts });
  expect(await get([first])).toMatchObject({ entries: [first] });
  await control.clear();
  // Nothing retains the record of generation 1, so a different result may now replace it.
  await session.put({ entries: [second], generation: 2, durability: 'disposable' });
  expect(await get([first], { generation: 2 })).toMatchObject({ entries: [second] });
});

test('a full store gives up what was used longest ago, but no part that others need', async () => {
  const { directory, put, found, pin } = await startStore({ logicalQuota: 40 });
  const shared = await leafOf('0123456789');
  const [pinned, old, recent] = [
    await resultOf('pinned', 'p'),
    await resultOf('old', 'o', [shared]),
    await resultOf('recent', 'r', [shared]),
  ];
  for (const result of [pinned, old, recent]) {
    await put(shared, result);
    await new Promise((resolve) => setTimeout(resolve, 2)); // uses are told apart by milliseconds
  }
  await pin('release', pinned.actionDigest);
  await found(recent);
  // The store holds 10 + 1 + 1 + 1 = 13 bytes, and 28 more make 41, one above the quota. The
  // pinned result and the shared leaf may not go, so 'old' does, which leaves exactly 40.
  await put(await resultOf('next', 'x'.repeat(28)));
  // The evicted result is left out of the answer, and the null belongs to the shared leaf.
  expect(await found(pinned, old, recent, shared)).toEqual(['pinned', 'recent', null]);
  // Beside 39 bytes there is room for the pinned one only. Once 'recent' is gone nothing needs the
  // leaf, so it can go too.
  await put(await resultOf('last', 'x'.repeat(39)));
  expect(await found(pinned, recent, shared)).toEqual(['pinned']);
  // With the pinned byte this would make 41, and nothing that may be evicted could make room for
  // it.
  expect(await put(await resultOf('too much', 'x'.repeat(40)))).toEqual({ status: 'quota' });
  expectConsistency(directory);
});

test('collecting leaves what was stored since the store was cleared', async () => {
  const { directory, session, control, put, pin } = await startStore();
  const old = await resultOf('shape', 'shape');
  await put(old);
  await pin('release', old.actionDigest);
  await control.clear();
  const leaf = await leafOf('shape'); // the same bytes as a part of a new result
  const entries = [leaf, await resultOf('lid', 'lid', [leaf]), await resultOf('nut', 'nut')];
  await session.put({ entries, generation: 2, durability: 'disposable' });
  await session.release({ retention: { name: 'release' } });
  // The 5 bytes are those of the old record. Its content stays, because the new leaf refers to the
  // same bytes.
  expect(await control.collect()).toEqual({ status: 'complete', reclaimed: 5 });
  expect(await control.inspect()).toMatchObject({ entries: 3, pendingBytes: 0 });
  expectConsistency(directory);
});

test('retentions hold results with their parts, and count each of them once', async () => {
  const { directory, session, control, put, get, pin } = await startStore();
  const leaf = await leafOf('leaf');
  const [lid, nut] = [await resultOf('lid', 'lid', [leaf]), await resultOf('nut', 'n', [leaf])];
  await put(leaf, lid, nut);
  const pinnedBytes = async () => (await control.inspect()).pinnedBytes;

  expect(await pin('a', lid.actionDigest)).toEqual({
    status: 'pinned',
    pinned: [lid.actionDigest],
  });
  await pin('a', lid.actionDigest);
  await pin('b', lid.actionDigest, nut.actionDigest);
  // 4 for the leaf, 3 for 'lid' and 1 for 'n', although both retentions hold the leaf and 'lid'.
  expect(await pinnedBytes()).toBe(8);
  const unknown = await resultOf('unknown', '');
  expect(await pin('b', unknown.actionDigest)).toEqual({
    status: 'missing',
    digests: [unknown.actionDigest],
  });

  expect(await control.clear()).toMatchObject({ retained: 3 });
  // The old record is still there for its retentions, but it belongs to generation 1 and can't be
  // pinned in generation 2.
  expect(
    await session.pin({ digests: [lid.actionDigest], retention: { name: 'c' }, generation: 2 }),
  ).toMatchObject({ status: 'missing' });
  await control.collect();
  expect(await pinnedBytes()).toBe(8);
  // A retained record keeps its action from other bytes even after a clear, whereas the same
  // bytes, stored next, bring it into generation 2.
  const other = await resultOf('lid', 'other');
  expect(
    await session.put({ entries: [other], generation: 2, durability: 'disposable' }),
  ).toMatchObject({ conflicts: [lid.actionDigest] });
  await session.put({ entries: [leaf, lid], generation: 2, durability: 'disposable' });
  expect(await get([lid], { generation: 2 })).toMatchObject({ entries: [lid] });

  await session.release({ retention: { name: 'b' } });
  // Only the 1 byte of 'nut' is let go, since 'a' still holds 'lid' and the leaf.
  expect(await pinnedBytes()).toBe(7);
  void session.close();
  // Releasing works on a closed session, unlike the pin below, so that a retention can still be
  // given up.
  await session.release({ retention: { name: 'a' } });
  expect(await pinnedBytes()).toBe(0);
  await control.collect();
  // The leaf and 'lid' were stored again in generation 2 and stay without a retention. 'nut' was
  // left in generation 1 and is collected.
  expect(await control.inspect()).toMatchObject({ entries: 2, pendingBytes: 0 });
  await expect(pin('a', lid.actionDigest)).rejects.toThrow('This compute store session is closed.');
  expectConsistency(directory);
});
