/*
 * Fills a queue faster than its one reader empties it, and records when the writer is told to
 * pause and resume.
 */
import { expect, test } from 'vitest';
import { createByteQueue } from './byte-queue.ts';

test('whoever fills a queue is held up until its reader has caught up or left', async () => {
  const told: string[] = [];
  const queue = createByteQueue({
    pause: () => void told.push('pause'),
    resume: () => void told.push('resume'),
  });
  const reader = queue.iterable[Symbol.asyncIterator]();
  // The argument is evaluated first, so the ten bytes are queued before next runs.
  await reader.next.call(reader, queue.push(Buffer.alloc(10)) as never);
  told.length = 0;
  // Exactly the queue's limit, which leaves no room and so pauses.
  queue.push(Buffer.alloc(2 ** 20));
  expect(told).toEqual(['pause']);
  await reader.next();
  expect(told).toContain('resume');
  told.length = 0;
  queue.push(Buffer.alloc(2 ** 21));
  await reader.return!();
  expect(told).toEqual(['pause', 'resume']);
  queue.push(Buffer.alloc(2 ** 21)); // dropped
  queue.end();
  expect(told).toEqual(['pause', 'resume']);
});
