/*
 * Runs `isClosedTriangleMesh` over a table of cubes that are whole, damaged, turned or split into
 * parts. One test is made for each row, named after the mesh and the expected answer.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { isClosedTriangleMesh } from './closed-mesh.ts';
import { CUBE_INDICES as indices, CUBE_POSITIONS as positions } from './fixtures/cube.ts';
import type { MeshPart } from './weld.ts';

/**
 * Writes out the three coordinates of each index, so that no vertex is shared: index 2 takes
 * values 6 to 8.
 */
const corners = indices.flatMap((index) => positions.slice(index * 3, index * 3 + 3));
/**
 * Six corners make the two triangles of a side. The side that starts at corner 6 takes values 18
 * to 35.
 */
const sides = [0, 6, 12, 18, 24, 30].map((start) => ({
  positions: corners.slice(start * 3, (start + 6) * 3),
}));
/**
 * Moves x and y by one but leaves z, so the two cubes meet in one edge, which then belongs to four
 * triangles.
 */
const shifted = positions.map((value, index) => (index % 3 === 2 ? value : value + 1));

/**
 * Reversing all indices keeps every edge paired, so only the sign of the volume gives the
 * inside-out cube away.
 */
const meshes: [mesh: string, parts: readonly MeshPart[], isClosed: boolean][] = [
  ['a cube', [{ positions, indices }], true],
  ['a cube without indices', [{ positions: corners }], true],
  ['a cube of six sides with vertices of their own', sides, true],
  ['a cube that lacks a triangle', [{ positions, indices: indices.slice(3) }], false],
  [
    'a cube with one triangle turned round',
    [{ positions, indices: [0, 1, 2, ...indices.slice(3)] }],
    false,
  ],
  ['a cube that is inside out', [{ positions, indices: indices.toReversed() }], false],
  [
    'a cube and a triangle with two corners in one place',
    [{ positions, indices: [...indices, 0, 1, 1] }],
    true,
  ],
  [
    'two cubes that share an edge',
    [
      { positions, indices },
      { positions: shifted, indices },
    ],
    false,
  ],
  [
    'a cube with an index beyond its vertices',
    [{ positions, indices: [...indices, 0, 1, 8] }],
    false,
  ],
  [
    'a cube with zeros of both signs',
    [{ positions: corners.map((value, index) => (value === 0 && index % 2 ? -0 : value)) }],
    true,
  ],
  ['vertices that are no numbers', [{ positions: positions.map(() => NaN), indices }], false],
  ['nothing', [], false],
];
for (const [mesh, parts, isClosed] of meshes) {
  test(`${mesh} is ${isClosed ? 'closed' : 'not closed'}`, () => {
    assert.equal(isClosedTriangleMesh(parts), isClosed);
  });
}
