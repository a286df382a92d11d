/*
 * Checks which buffers are found inside a value, in what order, and which are left out.
 */
import { expect, test } from 'vitest';
import { extractTransferables } from './transferables.ts';

const [first, second] = [new ArrayBuffer(8), new ArrayBuffer(8)];
const cyclic: unknown[] = [first];
cyclic.push(cyclic);

// In the long list `index || first` puts the buffer at index 0 and plain numbers everywhere else.
test.each([
  ['a buffer shared by two views', { a: new Uint8Array(first), b: [new DataView(first)] }, [first]],
  ['nested buffers, in order', { a: [[second]], b: first }, [second, first]],
  ['a value that holds itself', cyclic, [first]],
  ['a long list', Array.from({ length: 200_000 }, (_, index) => index || first), [first]],
  ['shared memory', [new Uint8Array(new SharedArrayBuffer(8))], []],
  ['plain data', ['text', 4, null, undefined], []],
  ['a small buffer from the pool that Node.js keeps', Buffer.from('abc'), []],
])('%s', (_case, value, buffers) => {
  const found = extractTransferables(value);
  expect(found).toHaveLength(buffers.length);
  // `toBe` compares identity, as the two buffers have equal content and `toEqual` couldn't tell
  // them apart.
  for (const [index, buffer] of buffers.entries()) expect(found[index]).toBe(buffer);
});
