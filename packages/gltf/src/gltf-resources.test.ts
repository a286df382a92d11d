/*
 * Checks that `embedGltfResources` finds files by decoded URI, takes an image's own MIME type, and
 * leaves URIs without a file alone.
 */
import { expect, test } from 'vitest';
import { embedGltfResources } from './gltf-resources.ts';

test('puts in the files that are there, also those whose names a URI spells otherwise', () => {
  const json = {
    asset: { version: '2.0' },
    buffers: [
      { uri: 'My%20part.bin', byteLength: 1 },
      { uri: 'other.bin', byteLength: 1 },
    ],
    images: [{ uri: 'a.png', mimeType: 'image/png' }],
  };
  // The result is ignored because the entries of `json` itself are changed.
  embedGltfResources(json, { 'My part.bin': new Uint8Array([1]), 'a.png': new Uint8Array([2]) });
  expect([...json.buffers, ...json.images].map(({ uri }) => uri)).toEqual([
    'data:application/octet-stream;base64,AQ==',
    'other.bin',
    'data:image/png;base64,Ag==',
  ]);
});
