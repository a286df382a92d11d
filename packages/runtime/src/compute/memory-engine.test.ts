/*
 * Checks the memory compute engine through one workspace session and the control of that
 * workspace. Each test opens an engine of its own, puts entries made by the fixtures, and reads
 * back which were served and why others were omitted. The helpers keep sending the generation that
 * the session had when it was opened, which is how requests become stale after a clear.
 */
import { expect, test } from 'vitest';
import type { ComputeStoreEntry } from '../contracts/compute.ts';
import { entryOf, leafOf } from './fixtures/computations.ts';
import { createMemoryComputeEngine } from './memory-engine.ts';
import type { ComputeGetRequest } from './store-contract.ts';

async function open(maxBytes?: number) {
  // Without a bound the option is left out entirely, so the engine uses its own default.
  const { engine, control } = createMemoryComputeEngine(maxBytes === undefined ? {} : { maxBytes });
  const session = await engine.open({ workspace: 'bracket' });
  const { generation } = session;
  return {
    engine,
    control: control({ workspace: 'bracket' }),
    session,
    put: (entries: readonly ComputeStoreEntry[], discovery?: string) =>
      session.put({
        entries,
        generation,
        durability: 'disposable',
        ...(discovery !== undefined && { discovery }),
      }),
    // The request is spread last, so a test can replace any of these values, the digests and the
    // generation included.
    get: (entries: readonly ComputeStoreEntry[], request: Partial<ComputeGetRequest> = {}) =>
      session.get({
        digests: entries.map(({ actionDigest }) => actionDigest),
        maxEntries: 100,
        maxBytes: 100,
        generation,
        ...request,
      }),
  };
}

/** The results that were found, and why others weren't. */
async function summary(answer: ReturnType<Awaited<ReturnType<typeof open>>['get']>) {
  const found = await answer;
  if (found.status !== 'ok') return found;
  return [
    ...found.entries.map(({ action }) => action.arguments),
    ...found.omitted.map(({ reason }) => reason),
  ];
}

test('a request gets what fits, and hears what is missing', async () => {
  const { put, get } = await open();
  const [large, small, other] = [
    await entryOf('large', 'x'.repeat(90)),
    await entryOf('small', 'x'),
    await entryOf('other', 'y'),
  ];
  expect(await put([large, small])).toMatchObject({ status: 'committed', conflicts: [] });
  const asked = [large, other, small, small];
  // "large" has 90 bytes and is passed over, yet the smaller entry behind it is still served.
  // Omissions keep the order of the request, and "small" is answered once though it was asked for
  // twice.
  expect(await summary(get(asked, { maxBytes: 50 }))).toEqual(['small', 'budget', 'missing']);
  // The one place goes to "large", which was asked for first. "small" would still fit by its
  // bytes, 91 of 100, but not by the count.
  expect(await summary(get(asked, { maxEntries: 1 }))).toEqual(['large', 'missing', 'budget']);
  // What the caller already holds is neither sent again nor reported as omitted.
  expect(await summary(get(asked, { resident: [large.actionDigest] }))).toEqual([
    'small',
    'missing',
  ]);
  for (const request of [{ maxEntries: 0 }, { maxBytes: 1.5 }, { digests: Array(4097).fill('') }]) {
    await expect(get([], request)).rejects.toThrow(TypeError);
  }
});

test('entries are found by what their producer says of them', async () => {
  const { put, get } = await open();
  await put([await entryOf('lid', 'lid'), await entryOf('nut', 'nut')], 'lattice');
  await put([await entryOf('box', 'box')]);
  // No digest is asked for, so both come from the description alone. "box" was put without one and
  // stays out.
  expect(await summary(get([], { discovery: 'lattice' }))).toEqual(['lid', 'nut']);
  expect(await summary(get([], { discovery: 'other' }))).toEqual([]);
});

test('clearing takes effect at once for every session', async () => {
  const { put, get, control } = await open();
  const entry = await entryOf('lid', 'lid');
  await put([entry]);
  expect(await control.inspect()).toMatchObject({ entries: 1, logicalBytes: 3, generation: 1 });
  expect(await control.clear()).toEqual({ status: 'cleared', generation: 2, retained: 0 });
  const stale = { status: 'stale-generation', generation: 2 };
  // The helpers still send generation 1. Both requests are refused with the store's own
  // generation, which is what a caller needs to go on.
  expect(await get([entry])).toEqual(stale);
  expect(await put([entry])).toEqual(stale);
  expect(await summary(get([entry], { generation: 2 }))).toEqual(['missing']);
});

test('the first result of an action stays, and several at once are all refused', async () => {
  const { put, get } = await open();
  // Both have the same action and so the same digest, but different bytes.
  const [first, second] = [await entryOf('lid', 'first'), await entryOf('lid', 'second')];
  await put([first]);
  const conflicts = [first.actionDigest];
  expect(await put([second])).toEqual({ status: 'committed', published: [], conflicts });
  expect(await get([first])).toMatchObject({ entries: [first] });
  // Here the two results contradict each other within one batch. Neither is published, and the
  // entry that was already stored under the digest is no longer served either.
  expect(await put([first, second])).toEqual({ status: 'committed', published: [], conflicts });
  expect(await summary(get([first]))).toEqual(['poisoned']);
});

test('what was used longest ago goes first, but nothing that others need', async () => {
  const { put, get, control } = await open(10);
  const shared = await leafOf('leaf');
  const [old, recent] = [
    await entryOf('old', 'o', [shared]),
    await entryOf('recent', 'r', [shared]),
  ];
  await put([shared, old]);
  await put([shared, recent]);
  // The leaf counts once for both roots, so 4 + 1 + 1 + 5 = 11 bytes are one too many. Dropping
  // "old" is enough, and the leaf stays because "recent" needs it.
  await put([await entryOf('new', '12345')]);
  // The null stands for the leaf: its action has no arguments to show.
  expect(await summary(get([old, recent, shared]))).toEqual(['recent', null, 'missing']);
  await put([await entryOf('newer', '123456')]); // the leaf goes with the last root that needs it
  expect(await summary(get([recent, shared]))).toEqual(['missing', 'missing']);
  // Even without "new" there would be 1 + 4 + 6 = 11 bytes, so "recent" has to go as well. Its
  // leaf follows, which leaves 6.
  expect(await control.inspect()).toMatchObject({ entries: 1, logicalBytes: 6 });
  const halves = [await entryOf('a', '123456'), await entryOf('b', '654321')];
  // Each would fit alone, but a batch is judged as a whole, and 12 bytes exceed 10.
  expect(await put(halves)).toEqual({ status: 'quota' });
});

test('an entry under a false name is refused', async () => {
  const { put } = await open();
  const [lid, nut] = [await entryOf('lid', 'lid'), await entryOf('nut', 'nut')];
  // The digest is well formed and belongs to a real action, so only comparing it with this entry's
  // action can expose it.
  await expect(put([{ ...lid, actionDigest: nut.actionDigest }])).rejects.toThrow(TypeError);
});

test('a closed session only releases, and nothing is pinned in memory', async () => {
  const { session, get } = await open();
  const retention = { name: 'release' };
  const pin = () => session.pin({ digests: [], retention, generation: 1 });
  expect(await pin()).toEqual({ status: 'no-durable-storage' });
  // Closing isn't awaited: the requests that follow must be refused at once.
  void session.close();
  await expect(get([])).rejects.toThrow('This compute store session is closed.');
  await expect(pin()).rejects.toThrow('This compute store session is closed.');
  // Nothing was ever pinned under this name, and releasing it succeeds all the same.
  expect(await session.release({ retention })).toEqual({ status: 'released' });
});
