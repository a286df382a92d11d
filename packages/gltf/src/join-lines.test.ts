/*
 * Checks joinLines with one open chain and one triangle, given as shuffled lines.
 */
import { expect, test } from 'vitest';
import { joinLines } from './join-lines.ts';

type Point = readonly [x: number, y: number];

const linesOf = (...lines: readonly (readonly [Point, Point])[]) =>
  lines.flat().flatMap(([x, y]) => [x, y, 0]);

test('lines are joined in whatever order and direction they come, and stay open where they end', () => {
  const [a, b, c]: Point[] = [
    [0, 0],
    [2, 0],
    [1, 1],
  ];
  const [d, e, f]: Point[] = [
    [5, 0],
    [6, 0],
    [7, 1],
  ];
  const joined = joinLines(linesOf([e!, d!], [a!, b!], [c!, b!], [e!, f!], [a!, c!], [a!, a!]));
  // Only x is compared, and sorted, since a chain may start at either end and a loop anywhere. The
  // line from a to itself adds nothing.
  const points = joined.map((line) => line.points.map(([x]) => x).toSorted());
  expect(joined.map(({ isClosed }) => isClosed)).toEqual([false, true]);
  expect(points).toEqual([
    [5, 6, 7],
    [0, 1, 2],
  ]);
});
