import type { FileHandle } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { readChunk } from './read.ts';

test('a short answer of the system is not taken for the end of the file', async () => {
  const file = Buffer.from('0123456789');
  const read = async (target: Buffer, offset: number, length: number, position: number) => ({
    bytesRead: file.copy(target, offset, position, position + Math.min(length, 3)),
  });
  const handle = { read: read as unknown as FileHandle['read'] };
  expect(await readChunk(handle, 1, 8)).toEqual(new TextEncoder().encode('12345678'));
  expect(await readChunk(handle, 5, 8)).toEqual(new TextEncoder().encode('56789'));
});
