/*
 * Checks how a session record batches rows, holds on to refused ones and stops after closing. Each
 * test opens a record over a fake chat that takes as many rows as `disk.free` allows and notes
 * every batch in `writes`. Appending only queues a row; the outcome shows once `saved` settles.
 */
import { expect, test } from 'vitest';
import { appends, says } from '../contract/fixtures/rows.ts';
import type { RowBody } from '../contract/rows.ts';
import type { TurnChat } from '../contract/turn-engine.ts';
import { createSessionRecord } from './record.ts';

const [first, second, third] = ['1', '2', '3'].map((id) => appends(says(id))) as [
  RowBody,
  RowBody,
  RowBody,
];

/** A chat whose log takes so many rows, and no more. */
function openRecord() {
  const writes: (readonly RowBody[])[] = [];
  const disk = { free: 9 };
  const append = async (bodies: readonly RowBody[]): Promise<void> => {
    if (bodies.length > disk.free) throw new Error('disk full');
    disk.free -= bodies.length;
    writes.push(bodies);
  };
  return { writes, disk, record: createSessionRecord({ append } as unknown as TurnChat) };
}

test('rows that wait are written together', async () => {
  const { writes, record } = openRecord();
  for (const row of [first, second, third]) record.append(row);
  await record.saved();
  expect(writes).toEqual([[first, second, third]]);
});

test('a refused row keeps its place, and is told to whoever relies on it', async () => {
  const { writes, disk, record } = openRecord();
  disk.free = 1;
  for (const row of [first, second, third]) record.append(row);
  await expect(record.saved()).rejects.toThrow('disk full');
  // The batch of three is refused whole, then the rows go one by one: the first fits, the second
  // is refused, and the third isn't tried before it.
  expect(writes).toEqual([[first]]);
  disk.free = 9;
  await record.saved();
  expect(writes.flat()).toEqual([first, second, third]);
});

test('nothing is written once another host has the chat', async () => {
  const { writes, record } = openRecord();
  record.append(first);
  // Closes while the row is still being prepared, so the write that `append` began finds the
  // record closed.
  record.close();
  await expect(record.saved()).rejects.toMatchObject({ code: 'TURN_ENDED' });
  expect(writes).toEqual([]);
});
