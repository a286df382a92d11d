/*
 * Tests the limits of reading a record: no file, the largest size allowed, one byte more, a
 * folder, and bytes that are no text.
 */
import { maximumRecordBytes } from '@zorlen/workbench';
import { expect, test } from 'vitest';
import { openProject } from '../fixtures/project.ts';
import { readOptional } from './read-optional.ts';

test('reads small records, and tells which file is none', async () => {
  // Each "x" is one byte in UTF-8, so these lengths are file sizes, and 0xff never occurs in valid
  // UTF-8.
  const { files } = await openProject({
    largest: 'x'.repeat(maximumRecordBytes),
    larger: 'x'.repeat(maximumRecordBytes + 1),
    binary: new Uint8Array([0xff]),
    'folder/a': '',
  });
  expect(await readOptional(files, 'none')).toBeUndefined();
  expect(await readOptional(files, 'largest')).toHaveLength(maximumRecordBytes);
  for (const [recordPath, message] of [
    ['larger', 'invalid record size'],
    ['folder', 'invalid record size'],
    ['binary', 'invalid UTF-8 record'],
  ] as const) {
    const refusal = { code: 'INVALID_RECORD', recordPath, message };
    await expect(readOptional(files, recordPath)).rejects.toMatchObject(refusal);
  }
});
