/*
 * Checks that a queue holds its program back while much is unread, and that it closes even when
 * its reader leaves early.
 */
import { expect, test, vi } from 'vitest';
import { byteQueue } from './byte-queue.ts';

const identity = { commandId: 'test', stream: 'pty' } as const;

test('a program waits while much of its output is unread', async () => {
  const [pause, resume] = [vi.fn(), vi.fn()];
  const queue = byteQueue(pause, resume, identity);
  // The 64th chunk reaches the high mark and pauses. Reading resumes once, when the 33rd is taken
  // and 31 are left.
  for (let chunk = 0; chunk < 64; chunk += 1) queue.push(Buffer.of(chunk));
  expect(pause).toHaveBeenCalledOnce();
  queue.end();
  expect(await Array.fromAsync(queue.iterable, (chunk) => chunk[0])).toEqual([...Array(64).keys()]);
  expect(resume).toHaveBeenCalledOnce();
});

test('an output that nobody reads to its end is closed all the same', async () => {
  const queue = byteQueue(vi.fn(), vi.fn(), identity);
  for (let chunk = 0; chunk < 70; chunk += 1) queue.push(Buffer.of(chunk));
  // Leaving the loop ends the queue, so `finish` calls back although 69 chunks remain.
  for await (const _ of queue.iterable) break;
  await new Promise<void>((resolve) => queue.finish(resolve));
});
