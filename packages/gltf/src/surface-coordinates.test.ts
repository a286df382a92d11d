/*
 * Projects a cube whose corners have smooth normals, then checks the size and handedness of its
 * texture coordinates, the places of its corners and that the writer accepts the result.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { CUBE_INDICES, CUBE_POSITIONS } from './fixtures/cube.ts';
import { projectSurfaceCoordinates } from './surface-coordinates.ts';
import { cross, subtract, vectorAt, type Vector } from './vectors.ts';
import { writeGlb } from './write-glb.ts';

test('a picture lies on every side of a cube in its own size, unmirrored', () => {
  const mesh = projectCube();
  assert.equal(mesh.positions.length, 24 * 3); // each of the eight corners belongs to three sides
  for (let corner = 0; corner < mesh.indices.length; corner += 3) {
    // Since v counts downwards, it is negated so that a positive area means an unmirrored picture.
    const [a, b, c] = [...mesh.indices.subarray(corner, corner + 3)].map((vertex): Vector => [
      mesh.texCoords[vertex * 2]!,
      -mesh.texCoords[vertex * 2 + 1]!,
      0,
    ]) as [Vector, Vector, Vector];
    // Each triangle is half of a unit square, so the cross product, twice its area, is 1; a
    // mirrored one would give -1.
    assert.equal(cross(subtract(b, a), subtract(c, a))[2], 1);
  }
});

test('triangles keep their places, and the writer takes the tangents of smooth normals', () => {
  const { texCoords, ...mesh } = projectCube();
  for (const [corner, vertex] of CUBE_INDICES.entries()) {
    // Splitting renumbers the vertices, so places are compared corner by corner.
    const moved = vectorAt(mesh.positions, mesh.indices[corner]!);
    assert.deepEqual(moved, vectorAt(CUBE_POSITIONS, vertex));
  }
  const material = { extensions: { KHR_materials_anisotropy: {} } };
  const primitive = { ...mesh, texCoords: [texCoords], mode: 4, material } as const;
  // There is no assertion here: the test fails if the writer throws.
  writeGlb({ nodes: [{ name: 'cube', primitives: [primitive] }] });
});

function projectCube() {
  // Corners lie √0.75 from the centre, so these normals have length 1.
  const normals = CUBE_POSITIONS.map((value) => (value - 0.5) / Math.sqrt(0.75));
  return projectSurfaceCoordinates({ positions: CUBE_POSITIONS, normals, indices: CUBE_INDICES });
}
