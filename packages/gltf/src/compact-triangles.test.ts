/*
 * Checks that `compactTriangleIndices` drops collapsed triangles, keeps face groups in step and
 * leaves other meshes untouched.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { compactTriangleIndices } from './compact-triangles.ts';

// Vertex 3 lies where vertex 0 does.
const positions = new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 0]);

test('drops triangles with two corners in one place and moves the face groups with the others', () => {
  // The second triangle repeats vertex 1, and the third joins vertices 0 and 3, which share a
  // place.
  const indices = new Uint16Array([0, 1, 2, 0, 1, 1, 0, 3, 1, 2, 1, 0]);
  const groups = [
    { start: 0, count: 6, faceId: 0 },
    { start: 6, count: 3, faceId: 1 },
    { start: 9, count: 3, faceId: 2 },
  ];
  // Group 1 loses its only triangle but stays in the list with count 0.
  assert.deepEqual(compactTriangleIndices({ positions, indices, groups }), {
    indices: new Uint16Array([0, 1, 2, 2, 1, 0]),
    removed: 2,
    groups: [
      { start: 0, count: 3, faceId: 0 },
      { start: 3, count: 0, faceId: 1 },
      { start: 3, count: 3, faceId: 2 },
    ],
  });
});

test('gives the same indices back when nothing is dropped, also faulty ones', () => {
  // Vertices 8 and 9 have no coordinates, so their differences are NaN and never count as one
  // place. The comparison is by identity, so a copy would fail.
  for (const indices of [new Uint32Array([0, 1, 2]), new Uint32Array([0, 8, 9])]) {
    assert.equal(compactTriangleIndices({ positions, indices }).indices, indices);
  }
});
