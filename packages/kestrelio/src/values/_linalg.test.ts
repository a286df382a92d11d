/*
 * Checks the matrix routines mostly by properties of their results: eigenvectors must satisfy
 * their defining equation, and a linear system built from a known answer must give it back. Exact
 * comparison is kept for an already diagonal matrix, a count and an error.
 */
import assert from 'node:assert/strict';
import { expect, test } from 'vitest';
import { eigh3, solve, spread } from './_linalg.ts';

test('eigenvalues come in ascending order with their vectors', () => {
  const matrix = [2, 1, 0, 1, 2, 0, 0, 0, 3];
  const { values, vectors } = eigh3(matrix);
  for (const [at, value] of [1, 3, 3].entries()) expect(values[at]).toBeCloseTo(value, 14);
  // The eigenvalue 3 occurs twice, so its vectors are not unique; the product with the matrix is
  // compared instead.
  for (const [at, vector] of vectors.entries()) {
    for (const row of [0, 1, 2]) {
      const image = vector.reduce((sum, part, column) => sum + matrix[row * 3 + column]! * part, 0);
      expect(image).toBeCloseTo(values[at]! * vector[row]!, 14);
    }
  }
  // Needs no rotation, so the vectors are exact axes, reordered for the values 1, 2, 3.
  assert.deepEqual(eigh3([3, 0, 0, 0, 1, 0, 0, 0, 2]).vectors, [
    [0, 1, 0],
    [0, 0, 1],
    [1, 0, 0],
  ]);
});

test('points far from the origin are told to be on a line', () => {
  const points = [0, 1, 2, 5].map((t) => [1e6 + t, 2 * t, 3 * t]);
  const { values, directions } = spread(points);
  assert.ok(values[1]! < 1e-10 * values[0]!);
  // A ratio, because the direction may come back with either sign.
  const slope = directions[0][1] / directions[0][0];
  expect(slope).toBeCloseTo(2, 9);
  assert.equal(spread(points.slice(0, 2)).values.length, 2);
});

test('linear systems are solved with the largest pivot', () => {
  // The leading 0 forces a row swap that makes 3 the first pivot.
  const a = [
    [0, 2, 1],
    [1, 1, 1],
    [3, 0, -1],
  ];
  const wanted = [
    [1, 4],
    [-2, 5],
    [3, 6],
  ];
  const b = a.map((row) =>
    [0, 1].map((column) => row.reduce((sum, entry, at) => sum + entry * wanted[at]![column]!, 0)),
  );
  for (const [row, values] of solve(a, b).entries()) {
    for (const [at, value] of values.entries()) expect(value).toBeCloseTo(wanted[row]![at]!, 12);
  }
  assert.throws(
    () =>
      solve(
        [
          [0, 1],
          [0, 2],
        ],
        [[1], [1]],
      ),
    { name: 'RangeError', message: 'Singular matrix' },
  );
});
