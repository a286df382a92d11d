/*
 * Checks the memory content store through its public methods: what it evicts or refuses, that its
 * bytes are its own, and which limits it accepts. The helper digests each text itself, so that a
 * test can compare bare statuses.
 */
import { expect, test } from 'vitest';
import { digestContent } from './digests.ts';
import { bytesOf } from './fixtures/computations.ts';
import {
  createMemoryContentStore,
  type MemoryContentStoreOptions,
} from './memory-content-store.ts';

function start(options: MemoryContentStoreOptions) {
  const store = createMemoryContentStore(options);
  return {
    store,
    write: async (text: string) => {
      const bytes = bytesOf(text);
      const { status } = await store.write({ digest: await digestContent({ bytes }), bytes });
      return status;
    },
    read: async (text: string) => {
      const digest = await digestContent({ bytes: bytesOf(text) });
      return (await store.read({ digest })).status;
    },
  };
}

test('what was used longest ago makes room', async () => {
  const { store, write, read } = start({ maxBytes: 8, maxEntries: 3 });
  for (const text of ['aa', 'bb', 'cc']) expect(await write(text)).toBe('stored');
  expect(await write('aa')).toBe('existing'); // and is used by that
  // This makes four entries where three are allowed. The repeated write renewed "aa", so "bb" is
  // now the oldest and goes.
  expect(await write('dd')).toBe('stored');
  expect([await read('aa'), await read('bb')]).toEqual(['hit', 'miss']);
  expect(await write('too large')).toBe('rejected');
  // Its 8 bytes fill the store, so the three entries that are left go too; with "bb" that makes 4
  // evictions. The one hit is the read of "aa": its repeated write isn't counted.
  expect(await write('just fit')).toBe('stored');
  expect(store.maintenance.status === 'supported' && (await store.maintenance.inspect())).toEqual({
    status: 'supported',
    statistics: { entries: 1, bytes: 8, hits: 1, misses: 1, evictions: 4 },
  });
  // An empty content needs no bytes, but it does need a place among the entries.
  expect(await start({ maxBytes: 8, maxEntries: 0 }).write('')).toBe('rejected');
});

test('nobody can change what others read', async () => {
  const { store } = start({ maxBytes: 8 });
  const bytes = bytesOf('lid');
  const digest = await digestContent({ bytes });
  await store.write({ digest, bytes });
  bytes.fill(0);
  const first = await store.read({ digest });
  if (first.status === 'hit') first.bytes.fill(0);
  expect(await store.read({ digest })).toEqual({ status: 'hit', bytes: bytesOf('lid') });
  // The array holds zeros by now. Bytes are checked before the store looks for the digest, so
  // wrong ones are refused even under a digest that it already holds.
  await expect(store.write({ digest, bytes })).rejects.toThrow(
    'do not match their declared digest',
  );
});

test('bounds that are none are refused', () => {
  for (const [name, options] of [
    ['maxBytes', { maxBytes: -1 }],
    ['maxEntries', { maxBytes: 1, maxEntries: 0.5 }],
    ['maxEntryBytes', { maxBytes: 1, maxEntryBytes: Infinity }],
  ] as const) {
    expect(() => createMemoryContentStore(options)).toThrow(
      `${name} must be a non-negative safe integer.`,
    );
  }
});
