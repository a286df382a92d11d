import assert from 'node:assert/strict';
import { setImmediate as settled } from 'node:timers/promises';
import { test } from 'vitest';
import { endsOf, ticketFor } from './end-names.ts';
import type { Notice, Report } from './notices.ts';
import { PortRegistry } from './registry.ts';
import type { Holder } from './registry.ts';

// A port wanders from the first process to the second and on to the third. Each of them reports on a
// connection of its own, so the registry may hear them in any order.

const [kept, wanderer] = endsOf('channel');
const [toSecond, atSecond] = endsOf('road to the second');
const [toThird, atThird] = endsOf('road to the third');

for (const [story, last, expected] of [
  ['is connected once', { type: 'attach', end: wanderer }, 'dial'],
  ['closes its far end once', { type: 'drop', end: wanderer }, 'gone'],
] as [string, Report, Notice['type']][]) {
  test(`a port that wandered ${story}, whoever reports first`, async () => {
    const reports: Report[][] = [
      [
        { type: 'create', channel: 'channel' },
        { type: 'attach', end: kept },
        { type: 'ship', ticket: ticketFor(wanderer, 1), via: toSecond },
      ],
      [
        { type: 'hold', ticket: ticketFor(wanderer, 1) },
        { type: 'ship', ticket: ticketFor(wanderer, 2), via: toThird },
      ],
      [{ type: 'hold', ticket: ticketFor(wanderer, 2) }, last],
    ];
    const orders = [...ordersOf(reports)];
    assert.equal(orders.length, 210);
    for (const order of orders) assert.deepEqual(await noticesAfter(order), [expected]);
  });
}

/** What the registry tells the three when their reports come in this order. */
async function noticesAfter(order: [sender: number, Report][]): Promise<string[]> {
  const notices: string[] = [];
  const [first, second, third] = [0, 1, 2].map((index): Holder => ({
    tell: ({ type }) => notices.push(type),
    address: () => `process ${index}`,
  })) as [Holder, Holder, Holder];
  const registry = new PortRegistry();
  for (const [end, holder] of [
    [toSecond, first],
    [atSecond, second],
    [toThird, second],
    [atThird, third],
  ] as const) {
    registry.give(ticketFor(end, 1), holder);
  }
  for (const [sender, report] of order) registry.report([first, second, third][sender]!, report);
  await settled();
  return notices;
}

/** Returns all ways to mix the lists that keep the order within each. */
function* ordersOf<Item>(lists: Item[][]): Generator<[list: number, Item][]> {
  if (lists.every((list) => list.length === 0)) yield [];
  for (const [index, [item, ...rest]] of lists.entries()) {
    if (item === undefined) continue;
    for (const order of ordersOf(lists.with(index, rest))) yield [[index, item], ...order];
  }
}
