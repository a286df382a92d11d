/*
 * Checks fillSeam by the area of its triangles, since the triangles themselves may change with the
 * order of the segments. Outlines are split into pieces, shuffled, turned at random and filled,
 * and the area is compared with the one worked out by hand. Fixed seeds make each run repeat the
 * same orders.
 */
import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { fillSeam } from './cut-faces.ts';

type Corner = readonly [x: number, y: number];

/** The outline of a rectangle, in pieces as long as the step. */
function outline([x, y]: Corner, [width, height]: Corner, step = Infinity): number[][] {
  const corners: Corner[] = [
    [x, y],
    [x + width, y],
    [x + width, y + height],
    [x, y + height],
  ];
  return corners.flatMap(([startX, startY], side) => {
    const [endX, endY] = corners[(side + 1) % 4]!;
    // An infinite step gives 0 pieces, which becomes 1: the whole side. A side of 4 with a step of
    // 1 gives 4.
    const count = Math.ceil(Math.hypot(endX - startX, endY - startY) / step) || 1;
    const at = (part: number) => [
      startX + ((endX - startX) * part) / count,
      startY + ((endY - startY) * part) / count,
      0,
    ];
    // Neighbouring pieces compute their common point alike, as segments are joined only where
    // coordinates are exactly equal.
    return Array.from({ length: count }, (_, part) => [...at(part), ...at(part + 1)]);
  });
}

/** The area that is filled between pieces in a random order, each of which begins at either end. */
function areaWithin(
  pieces: readonly number[][],
  random: (end: number) => number,
): number | undefined {
  const shuffled = pieces
    .map((piece) => ({ piece, rank: random(1e9) }))
    .toSorted((a, b) => a.rank - b.rank)
    .flatMap(({ piece }) => (random(2) === 0 ? piece : [...piece.slice(3), ...piece.slice(0, 3)]));
  const face = fillSeam(new Float32Array(shuffled), [0, 0, 1]);
  if (!face) return undefined;
  const corner = (index: number) => face.positions.subarray(face.triangles[index]! * 3);
  let area = 0;
  for (let index = 0; index < face.triangles.length; index += 3) {
    const [a, b, c] = [corner(index), corner(index + 1), corner(index + 2)];
    // Taken without sign, so triangles of either winding add up, and overlaps make the sum too
    // large instead of cancelling out.
    area += Math.abs((b[0]! - a[0]!) * (c[1]! - a[1]!) - (b[1]! - a[1]!) * (c[0]! - a[0]!)) / 2;
  }
  return area;
}

const square = outline([0, 0], [4, 4]);

// Two squares of 16 make 32, and a hole of 4 leaves 12. The last hole is a diamond of 8 within 16.
test.for<[what: string, pieces: number[][], area: number]>([
  ['outlines that touch in a corner', [...square, ...outline([4, 4], [4, 4])], 32],
  ['outlines that touch along a side', [...square, ...outline([4, 0], [4, 4])], 32],
  ['outlines that touch along a part of a side', [...square, ...outline([4, 1], [4, 4])], 32],
  [
    'outlines that share pieces of a side',
    [...outline([0, 0], [4, 4], 1), ...outline([-4, 1], [4, 4], 1)],
    32,
  ],
  ['a hole in a corner of its outline', [...square, ...outline([0, 0], [2, 2])], 12],
  [
    'a hole that touches the middles of all sides',
    [
      ...outline([0, 0], [4, 4], 2),
      [2, 0, 0, 4, 2, 0],
      [4, 2, 0, 2, 4, 0],
      [2, 4, 0, 0, 2, 0],
      [0, 2, 0, 2, 0, 0],
    ],
    8,
  ],
])('%s: the area is right', ([, pieces, area]) => {
  const random = createRandom(1);
  for (let order = 0; order < 50; order += 1) {
    expect(areaWithin(pieces, random)).toBeCloseTo(area, 5);
  }
});

test('cells of a grid are filled, however they touch', () => {
  const random = createRandom(2);
  for (let round = 0; round < 300; round += 1) {
    const cells = Array.from({ length: 36 }, (_, cell): Corner => [cell % 6, Math.floor(cell / 6)]);
    // Sides between two chosen cells occur twice and cancel out, yet each cell still adds 1 to the
    // area.
    const chosen = cells.filter(() => random(10) < 6);
    const pieces = chosen.flatMap((cell) => outline(cell, [1, 1]));
    expect(areaWithin(pieces, random)).toBeCloseTo(chosen.length, 5);
  }
});
