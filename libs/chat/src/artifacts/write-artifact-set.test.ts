/*
 * Checks that a set of files is stored whole or not at all: one forbidden or repeated name means
 * that nothing is written, not even the valid part.gltf before it.
 */
import { expect, test } from 'vitest';
import { writeArtifactSet } from './write-artifact-set.ts';

test.each([
  [
    ['part.gltf', 'part/data.bin'],
    ['part.gltf', 'part/data.bin'],
  ],
  [['part.gltf', '.git/config'], []], // a model may have named its files
  [['part.gltf', 'HEAD'], []],
  [['part.gltf', '../x'], []],
  [['part.gltf', 'part.gltf'], []],
])('of the files %o, %o are stored', async (names, stored) => {
  const written: string[] = [];
  const bytes = new Uint8Array();
  const files = names.map((name) => ({ name, mimeType: 'text/plain', bytes }));
  const set = { toolCallId: 'c', targetFile: 'part.js', format: 'gltf', files };
  // Records the paths instead of writing, which shows the order too.
  await writeArtifactSet(set, { writeBinaryFile: async (path) => void written.push(path) });
  expect(written).toEqual(stored.map((name) => `.qiv/artifacts/c__part.js-gltf/${name}`));
});
