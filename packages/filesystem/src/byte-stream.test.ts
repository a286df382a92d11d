/*
 * Checks the streams of `byte-stream.ts`: how a range is cut into chunks, that chunks are copies,
 * and what an abort, a cancel or a bad range leads to. Most tests share one array, a full chunk
 * plus ten bytes, so that reading it whole takes a second, short chunk.
 */
import { expect, test } from 'vitest';
import { bufferToStream, pulledStream, streamChunkSize } from './byte-stream.ts';

/**
 * Counting modulo 251 starts the second chunk with 100, not 0, so a chunk taken from the wrong
 * place fails the comparison.
 */
const bytes = Uint8Array.from({ length: streamChunkSize + 10 }, (_, index) => index % 251);

test.each([
  ['everything', {}, [streamChunkSize, 10]],
  ['a range', { position: 5, length: 7 }, [7]],
  ['a length past the end', { position: streamChunkSize, length: 1000 }, [10]],
  ['a position past the end', { position: bytes.length + 1 }, []],
  ['no length', { length: 0 }, []],
])('streams %s', async (_, options, lengths) => {
  const chunks = await Array.fromAsync(bufferToStream(bytes, options));
  expect(chunks.map((chunk) => chunk.length)).toEqual(lengths);
  const start = 'position' in options ? (options.position ?? 0) : 0;
  const total = lengths.reduce((sum, length) => sum + length, 0);
  expect(Buffer.concat(chunks).equals(bytes.subarray(start, start + total))).toBe(true);
});

test('hands out copies, and stops at the pull after an abort', async () => {
  const source = Buffer.from(bytes); // its own `slice` makes no copy
  const abort = new AbortController();
  const reader = bufferToStream(source, { signal: abort.signal }).getReader();
  const { value } = await reader.read();
  // The source begins with 0 and would show 255 here if it shared memory with the chunk.
  value!.fill(255);
  expect(source[0]).toBe(0);
  abort.abort();
  await expect(reader.read()).rejects.toMatchObject({
    name: 'AbortError',
    message: 'The operation was aborted.',
  });
});

test('lets go of what a read opened after the stream was cancelled', async () => {
  const opening = Promise.withResolvers<void>();
  let isOpen = false;
  const open = async () => {
    await opening.promise;
    isOpen = true;
    return new Uint8Array(1);
  };
  const reader = pulledStream(undefined, 0, open, async () => void (isOpen = false)).getReader();
  const read = reader.read();
  await reader.cancel();
  opening.resolve();
  expect(await read).toMatchObject({ done: true });
  await new Promise(setImmediate);
  expect(isOpen).toBe(false);
});

test.each([
  [{ position: -1 }, 'position must be'],
  [{ length: 1.5 }, 'length must be'],
  [{ position: 2, length: Number.MAX_SAFE_INTEGER }, 'position plus length must not exceed'],
])('refuses the range %j', (options, message) => {
  // The range is checked before the stream is made, so a bad one throws at once instead of failing
  // the first read.
  expect(() => bufferToStream(bytes, options)).toThrow(message);
});
