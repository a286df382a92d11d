/*
 * Checks how reading copes with the limits of single calls: `readChunk` has to go on after short
 * reads, and a file too large for one buffer is refused by `readFile` but can still be streamed.
 */
import { truncate, type FileHandle } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fill, temporaryFolder } from '../../fixtures/folders.ts';
import { NodeFsProvider } from '../provider.ts';
import { readChunk } from './read.ts';

test('a short answer of the system is not taken for the end of the file', async () => {
  const file = Buffer.from('0123456789');
  // Gives at most three bytes a call. Eight bytes from position 1 arrive as 3, 3 and 2; from
  // position 5 come 3 and 2, then 0, which alone means the end.
  const read = async (target: Buffer, offset: number, length: number, position: number) => ({
    bytesRead: file.copy(target, offset, position, position + Math.min(length, 3)),
  });
  const handle = { read: read as unknown as FileHandle['read'] };
  expect(await readChunk(handle, 1, 8)).toEqual(new TextEncoder().encode('12345678'));
  expect(await readChunk(handle, 5, 8)).toEqual(new TextEncoder().encode('56789'));
});

test('what no port could take at once is only streamed', async () => {
  const folder = await temporaryFolder();
  await fill(folder, { large: '' });
  await truncate(join(folder, 'large'), 2 ** 31);
  const files = new NodeFsProvider(folder);
  await expect(files.readFile('large')).rejects.toMatchObject({ code: 'EFBIG' });
  const end = files.readFileStream('large', { position: 2 ** 31 - 3 });
  expect(await new Response(end).bytes()).toHaveLength(3);
});
