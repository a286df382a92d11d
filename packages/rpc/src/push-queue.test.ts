/*
 * Exercises the queue from both sides: values buffered ahead of a reader, readers waiting ahead of
 * a value, and the three ways a sequence ends, by close, by failure and by a reader that leaves.
 */
import { expect, test, vi } from 'vitest';
import { createPushQueue } from './push-queue.ts';

const end = { done: true, value: undefined };

test('what was pushed before the close is still read', async () => {
  const { push, close, iterable } = createPushQueue<number>();
  for (const value of [1, 2, 3]) push(value);
  close();
  push(4);
  const read: number[] = [];
  for await (const value of iterable) read.push(value);
  expect(read).toEqual([1, 2, 3]);
});

test('waiting readers are served in turn and freed by the close', async () => {
  const { push, close, iterable } = createPushQueue<number>();
  const reads = [iterable.next(), iterable.next(), iterable.next()];
  push(1);
  // One value serves the first reader only; the close then resolves the other two with the end,
  // which would otherwise stay pending.
  close();
  expect(await Promise.all(reads)).toEqual([{ done: false, value: 1 }, end, end]);
});

test('a failure comes once, behind the values', async () => {
  const { push, close, iterable } = createPushQueue<number>();
  push(1);
  close({ error: new Error('gone') });
  expect(await iterable.next()).toEqual({ done: false, value: 1 });
  await expect(iterable.next()).rejects.toThrow('gone');
  expect(await iterable.next()).toEqual(end);
});

test('a reader that stops early closes the queue, and only then is that told', async () => {
  const onStop = vi.fn();
  const { push, iterable } = createPushQueue<number>(onStop);
  push(1);
  push(2);
  // Breaking out of the loop calls the iterator's return(), which drops the buffered 2, closes the
  // queue and runs onStop. The later return() finds it closed and stays silent.
  for await (const value of iterable) if (value === 1) break;
  push(3);
  expect(await iterable.next()).toEqual(end);
  await iterable.return?.();
  expect(onStop).toHaveBeenCalledOnce();
});
