/*
 * Checks the limits on concurrency and what a failure does to the work after it, with short delays
 * and promises to fix the order of events.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createKeyedQueue, createSerialQueue, mapInLanes } from './lanes.ts';

test('works on a few items at once and keeps their order', async () => {
  let working = 0;
  let most = 0;
  // The first item takes longest, so others finish before it and the results would be out of order
  // if they were collected by completion.
  const results = await mapInLanes([5, 1, 3, 1, 2], 2, async (wait) => {
    working += 1;
    most = Math.max(most, working);
    await delay(wait);
    working -= 1;
    return wait * 2;
  });
  expect(results).toEqual([10, 2, 6, 2, 4]);
  expect(most).toBe(2);
});

test('starts nothing more after a failure', async () => {
  const started: number[] = [];
  const failing = mapInLanes([0, 1, 2, 3], 2, async (item) => {
    started.push(item);
    if (item === 0) throw new Error('first');
    await delay(5);
  });
  await expect(failing).rejects.toThrow('first');
  // Outlasts the 5 ms of item 1, after which its lane would take item 2 if it ignored the failure.
  await delay(20);
  expect(started).toEqual([0, 1]);
});

test('a queue runs one task at a time, also after one failed', async () => {
  const queue = createSerialQueue();
  const steps: string[] = [];
  const first = queue(async () => {
    await delay(5);
    steps.push('first');
    throw new Error('first');
  });
  const second = queue(() => steps.push('second'));
  await expect(first).rejects.toThrow('first');
  await second;
  expect(steps).toEqual(['first', 'second']);
});

test('keyed queues run side by side', async () => {
  const queue = createKeyedQueue();
  const steps: string[] = [];
  const release = Promise.withResolvers<void>();
  // "a1" waits for "b1": with one queue for both keys, this would never finish.
  const tasks = [
    queue('a', () => release.promise.then(() => steps.push('a1'))),
    queue('a', () => steps.push('a2')),
    queue('b', () => steps.push('b1')).then(() => release.resolve()),
  ];
  await Promise.all(tasks);
  expect(steps).toEqual(['b1', 'a1', 'a2']);
});
