/*
 * Checks that `rangeStream` turns a function reading byte ranges into a lazy stream, asks for no
 * more ranges than needed, and fails on abort or a bad chunk size.
 */
import { expect, test, vi } from 'vitest';
import { rangeStream } from './range-stream.ts';

const file = new TextEncoder().encode('0123456789');

// A read shorter than asked marks the end: with chunks of 4, [8, 4] brings 2 bytes and is the
// last. With chunks of 5 both reads are full, so only the empty one at 10 shows it. A given length
// makes that extra read needless and cuts the last one to 1.
test.for<[range: object, text: string, reads: [position: number, length: number][]]>([
  [
    { chunkBytes: 4 },
    '0123456789',
    [
      [0, 4],
      [4, 4],
      [8, 4],
    ],
  ],
  [
    { chunkBytes: 5 },
    '0123456789',
    [
      [0, 5],
      [5, 5],
      [10, 5],
    ],
  ],
  [
    { chunkBytes: 4, offset: 5, length: 5 },
    '56789',
    [
      [5, 4],
      [9, 1],
    ],
  ],
  [{ offset: 5, length: 0 }, '', []],
])('%o is read by as few ranges as it takes', async ([options, text, reads]) => {
  const readRange = vi.fn(async (position: number, length: number) =>
    file.slice(position, position + length),
  );
  const stream = rangeStream(readRange, options);
  expect(readRange).not.toHaveBeenCalled();
  expect(await new Response(stream).text()).toBe(text);
  expect(readRange.mock.calls).toEqual(reads);
});

test('an aborted stream fails at its next pull, and bad sizes are refused', async () => {
  const controller = new AbortController();
  const reader = rangeStream(async () => file, {
    chunkBytes: 10,
    signal: controller.signal,
  }).getReader();
  // This chunk is full, so the stream isn't over yet and the abort meets another pull.
  await reader.read();
  controller.abort();
  await expect(reader.read()).rejects.toMatchObject({ name: 'AbortError' });
  expect(() => rangeStream(async () => file, { chunkBytes: 0 })).toThrow(RangeError);
});
