/*
 * Fills a room of 10 bytes to show that tasks enter in the order they asked, and that a failed
 * task gives its room back.
 */
import { expect, test } from 'vitest';
import { MemoryRoom } from './memory-room.ts';

test('tasks run side by side as far as there is room, and a large one comes in its turn', async () => {
  const room = new MemoryRoom(10);
  const events: string[] = [];
  const ends = new Map<string, () => void>();
  const start = (name: string, bytes: number) =>
    room.while(bytes, async () => {
      events.push(name);
      await new Promise<void>((end) => ends.set(name, end));
    });
  const end = async (name: string) => {
    ends.get(name)!();
    // Lets the ended task free its room and the next ones enter before the events are compared.
    await new Promise(setImmediate);
  };
  // Four and six fill the room; Infinity is cut to 10, so "huge" needs all of it.
  const tasks = [start('four', 4), start('six', 6), start('huge', Infinity), start('one', 1)];
  await new Promise(setImmediate);
  expect(events).toEqual(['four', 'six']);
  await end('four');
  expect(events).toEqual(['four', 'six']); // "one" would fit, and still waits behind the large one
  await end('six');
  expect(events).toEqual(['four', 'six', 'huge']);
  await end('huge');
  await end('one');
  await Promise.all(tasks);

  await expect(room.while(10, () => Promise.reject(new Error('Lost')))).rejects.toThrow('Lost');
  expect(await room.while(10, async () => 'There is room again.')).toContain('room');
});
