/*
 * Tests how export files get their media type and bytes, and that an export without files is
 * refused.
 */
import { asBuffer } from '@zorlen/core';
import { expect, test } from 'vitest';
import { createExportFile, lookupMimeType, nonemptyExportFiles } from './export-files.ts';

test('export files have the media type of their extension and memory of their own', () => {
  const memory = new Uint8Array([1, 2, 3, 4]);
  const file = createExportFile('glb', 'model.glb', memory.subarray(1, 3));
  expect(file).toEqual({
    name: 'model.glb',
    bytes: new Uint8Array([2, 3]),
    mimeType: 'model/gltf-binary',
  });
  // Only the two viewed bytes are kept, not the four behind them. A view of a whole `ArrayBuffer`
  // isn't copied, as the next line shows.
  expect(file.bytes.buffer.byteLength).toBe(2);
  expect(asBuffer(memory).buffer).toBe(memory.buffer);
  expect(asBuffer(new Uint8Array(new SharedArrayBuffer(2))).buffer).toBeInstanceOf(ArrayBuffer);
  // Case doesn't matter, and the inherited `toString` doesn't count as an entry.
  expect(['STL', 'toString', ''].map(lookupMimeType)).toEqual([
    'model/stl',
    'application/octet-stream',
    'application/octet-stream',
  ]);
  expect(nonemptyExportFiles([file])).toEqual([file]);
  expect(() => nonemptyExportFiles([])).toThrow('no files');
});
