/*
 * Checks where curves meet each other and themselves, on shapes whose answers can be worked out by
 * hand. Two tables drive most of the tests: one lists separate meeting points, the other stretches
 * that two curves share. Then come a wave with many crossings and a loop that crosses itself.
 */
import { expect, test } from 'vitest';
import type { Vector } from '../vectors.ts';
import type { Curve } from './data.ts';
import { arc, spline } from './fixtures/curves.ts';
import { intersectCurves, selfIntersections } from './intersect.ts';
import { lineBetween } from './make.ts';

const TOLERANCE = 1e-6;
const circle = (x: number, radius: number) => arc([x, 0, 0], radius);

type Place = readonly [x: number, y: number];

/**
 * The points stand in the order in which the first curve passes them, since the results are sorted
 * by its parameter and compared one by one.
 */
const meetings: readonly (readonly [name: string, Curve, Curve, points: readonly Place[]])[] = [
  [
    'lines that cross',
    lineBetween([0, 0, 0], [4, 4, 0]),
    lineBetween([0, 4, 0], [4, 0, 0]),
    [[2, 2]],
  ],
  [
    'lines above each other',
    lineBetween([0, 0, 0], [4, 4, 0]),
    lineBetween([0, 4, 1], [4, 0, 1]),
    [],
  ],
  [
    'lines that end at a point',
    lineBetween([0, 0, 0], [4, 0, 0]),
    lineBetween([4, 0, 0], [4, 5, 0]),
    [[4, 0]],
  ],
  ['a line that touches a circle', lineBetween([-3, 2, 0], [4, 2, 0]), circle(0, 2), [[0, 2]]],
  [
    'circles that cross',
    circle(0, 2),
    circle(3, 2),
    [
      [1.5, Math.sqrt(1.75)],
      [1.5, -Math.sqrt(1.75)],
    ],
  ],
  ['circles that touch', circle(0, 2), circle(4, 2), [[2, 0]]],
  [
    'an arc that ends before the line',
    arc([0, 0, 0], 2, [0, 1]),
    lineBetween([-3, -1, 0], [3, -1, 0]),
    [],
  ],
];

for (const [name, a, b, points] of meetings) {
  test(`${name} meet where they should`, () => {
    const found = intersectCurves(a, b, TOLERANCE);
    // The count has to be checked on its own, because the loop below runs over what was found and
    // would pass if that were empty.
    expect(found).toHaveLength(points.length);
    for (const [i, { point }] of found.entries()) {
      expect(point[0]).toBeCloseTo(points[i]![0], 6);
      expect(point[1]).toBeCloseTo(points[i]![1], 6);
    }
    // With the curves exchanged only the count is compared, as the order then follows the other
    // curve.
    expect(intersectCurves(b, a, TOLERANCE)).toHaveLength(points.length);
  });
}

/**
 * Here a pair isn't x and y but the parameters on the first and the second curve. The lines share
 * x from 2 to 4; the second runs backwards from 6, so its parameter falls from 4 to 2 while the
 * first one's rises. For equal circles the end must be a full turn on both, not 0, though the
 * point is the same.
 */
const stretches: readonly (readonly [name: string, Curve, Curve, start: Place, end: Place])[] = [
  ['lines', lineBetween([0, 0, 0], [4, 0, 0]), lineBetween([6, 0, 0], [2, 0, 0]), [2, 4], [4, 2]],
  ['an arc and its circle', arc([0, 0, 0], 2, [1, 2]), circle(0, 2), [1, 1], [2, 2]],
  ['equal circles', circle(0, 2), circle(0, 2), [0, 0], [2 * Math.PI, 2 * Math.PI]],
];

for (const [name, a, b, start, end] of stretches) {
  test(`${name} that run along each other meet in one stretch`, () => {
    const [found, ...others] = intersectCurves(a, b, TOLERANCE);
    expect(others).toEqual([]);
    for (const axis of [0, 1] as const) {
      expect(found!.t[axis]).toBeCloseTo(start[axis], 9);
      expect(found!.end![axis]).toBeCloseTo(end[axis], 9);
    }
  });
}

test('a wave crosses a line at each of its slopes, in order', () => {
  // The wave starts and ends at height 0, below the line at 0.1, and its five inner poles lie
  // above and below in turn, which makes three ways up and three down.
  const poles = [0, 3, -3, 3, -3, 3, 0].map((y, x): Vector => [x, y, 0]);
  const found = intersectCurves(lineBetween([-1, 0.1, 0], [7, 0.1, 0]), spline(poles), TOLERANCE);
  const along = found.map(({ t }) => t[0]);
  expect(along).toHaveLength(6);
  expect(along).toEqual(along.toSorted((a, b) => a - b));
  for (const { point } of found) expect(point[1]).toBeCloseTo(0.1, 12);
});

test('a loop crosses itself once', () => {
  const loop = spline([
    [0, 0, 0],
    [4, 4, 0],
    [-2, 4, 0],
    [2, 0, 0],
  ]);
  const [crossing, ...others] = selfIntersections(loop, TOLERANCE);
  expect(others).toEqual([]);
  // The poles mirror each other about x = 1, so the crossing lies on that axis and its two
  // parameters are t and 1 - t.
  expect(crossing!.t[0] + crossing!.t[1]).toBeCloseTo(1, 12);
  expect(crossing!.point[0]).toBeCloseTo(1, 12);
  expect(selfIntersections(lineBetween([0, 0, 0], [1, 0, 0]), TOLERANCE)).toEqual([]);
});
