// Aims: a mesh file of 100 MB becomes a GLB in under a second, and its arrays are copied nowhere but there.
import { sha256Hex } from '@zorlen/core';
import { sphereOf } from '@zorlen/gltf/testing';
import { createGlb } from './scene.ts';
import type { MeshResult } from './worker-protocol.ts';

/**
 * The positions are written twice, the second time in place of normals, so that the file has the
 * full size of a real one.
 */
const { positions, indices } = sphereOf(4_160_000);
/**
 * Each view covers the whole underlying buffer, and the offsets below count on the arrays filling
 * theirs.
 */
const parts = [positions, positions, indices].map((part) => new Uint8Array(part.buffer));
const file = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
// The running sum is the offset at which the next part is written.
parts.reduce((at, part) => (file.set(part, at), at + part.length), 0);

/**
 * The offsets follow the order of the parts: if the positions took 1000 bytes, the normals would
 * start at 1000 and the indices at 2000.
 */
const result: MeshResult = {
  artifactPath: 'mesh',
  byteLength: file.length,
  sha256: sha256Hex(file),
  prototypes: [
    {
      id: 'sphere',
      kind: 'triangles',
      positionOffset: 0,
      positionCount: positions.length,
      normalOffset: positions.byteLength,
      normalCount: positions.length,
      indexOffset: 2 * positions.byteLength,
      indexCount: indices.length,
      indexComponentType: 5125,
      isClosed: true,
    },
  ],
  occurrences: [
    { prototypeId: 'sphere', placement: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1] },
  ],
  timings: { meshConstruction: 0, meshExtraction: 0, normalGeneration: 0 },
};

const megabytes = (bytes: number) => `${Math.round(bytes / 1e6)} MB`;
// Several rounds show how far the times scatter, the first including warm-up.
for (let round = 0; round < 5; round += 1) {
  // Exists only when Node runs with --expose-gc. Without it, buffers left from earlier rounds can
  // blur the memory figure.
  globalThis.gc?.();
  const before = process.memoryUsage().arrayBuffers;
  const start = performance.now();
  const glb = createGlb(file, result, () => undefined);
  const elapsed = performance.now() - start;
  const added = process.memoryUsage().arrayBuffers - before; // with what would be collected later
  console.log(
    `mesh file of ${megabytes(file.length)}: ${elapsed.toFixed(0)} ms, GLB of ${megabytes(glb.length)}, memory ${megabytes(added)}`,
  );
}
