/*
 * Checks the steps from a body's triangles to border points: equal vertices become one point,
 * sides between faces are collected, and a point is matched to a vertex within reach. Each runs on
 * small hand-written arrays, without a kernel.
 */
import { expect, test } from 'vitest';
import { vertexLocator } from './vertex-locator.ts';
import { boundaryAdjacency, weld } from './weld.ts';

test('vertices with equal coordinates are one point', () => {
  // The fourth vertex repeats the first with -0, which must not make it another point.
  const square = { vertices: [0, 0, 0, 1, 0, 0, 1, 1, 0, -0, 0, -0, 1, 1, 0, 0, 1, 0] };
  const { points, corners } = weld({ ...square, triangles: [0, 1, 2, 3, 4, 5] });
  expect(points).toEqual([0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0]);
  expect([...corners]).toEqual([0, 1, 2, 0, 2, 3]);
});

test('borders run between faces and around the mesh, never inside a face', () => {
  const cases = [
    { corners: [0, 1, 2], owners: [0], expected: { 0: [1, 2], 1: [0, 2], 2: [1, 0] } },
    {
      corners: [0, 1, 2, 0, 2, 3],
      owners: [4, 4],
      expected: { 0: [1, 3], 1: [0, 2], 2: [1, 3], 3: [2, 0] },
    },
    {
      corners: [0, 1, 2, 0, 2, 3],
      owners: [4, 5],
      expected: { 0: [1, 2, 3], 1: [0, 2], 2: [1, 0, 3], 3: [2, 0] },
    },
    { corners: [1, 1, 2], owners: [0], expected: {} }, // no area, and both sides are one
  ];
  for (const { corners, owners, expected } of cases) {
    // The order of neighbours counts too: sides are numbered by first use, so point 2 of the lone
    // triangle has 1 before 0.
    expect(Object.fromEntries(boundaryAdjacency(corners, owners))).toEqual(expected);
  }
});

test('the nearest vertex is found within reach', () => {
  const locate = vertexLocator(
    [
      [0, 0, 0],
      [2, 0, 0],
      [5, 5, 5],
    ],
    1,
  );
  expect(locate(0, 1, 0)).toBe(0);
  expect(locate(0, 1.0001, 0)).toBe(-1);
  expect(locate(1, 0, 0)).toBe(1); // of two equally near ones the last
  expect(locate(4.9, 5.3, 4.8)).toBe(2);
});
