/*
 * Damages blocks in one way at a time and checks what mendTriangles makes of them. One table
 * expects a single body with the volume of the undamaged block, another expects undefined, as the
 * input is sound already or holds nothing solid. The shapes are built once on load and shared by
 * the cases, so no test may change them.
 */
import { expect, test } from 'vitest';
import { bodiesOf } from './bodies.ts';
import { mendTriangles } from './mend-triangles.ts';
import { measureSurface } from './surface.ts';

type Triangle = readonly (readonly [x: number, y: number, z: number])[];

/** The twelve triangles of a block. */
function block(
  [x, y, z]: readonly number[],
  [width, depth, height]: readonly number[],
): Triangle[] {
  const at = (corner: number) =>
    [
      x! + (corner & 1 ? width! : 0),
      y! + (corner & 2 ? depth! : 0),
      z! + (corner & 4 ? height! : 0),
    ] as const;
  // Clockwise as seen from outside; the order below turns both triangles counter-clockwise. 0264,
  // the side at the lowest x, becomes 0 6 2 and 0 4 6.
  const sides = ['0264', '1573', '0451', '2376', '0132', '4675'];
  return sides.flatMap((side) => {
    const [a, b, c, d] = [...side].map((corner) => at(Number(corner)));
    return [
      [a!, c!, b!],
      [a!, d!, c!],
    ];
  });
}

const turn = (triangles: readonly Triangle[]) => triangles.map((one) => one.toReversed());
const leaning = block([0, 0, 0], [4, 10, 6]).map((one) =>
  one.map(([x, y, z]) => [x + z, y, z] as const),
);
/**
 * A mirror image is wound the wrong way round, so it is turned back. Both bars reach from 0 to 10
 * in x and hold 4 * 10 * 6 = 240.
 */
const mirrored = turn(leaning.map((one) => one.map(([x, y, z]) => [10 - x, y, z] as const)));
const whole = block([0, 0, 0], [20, 10, 5]);
const [first, ...others] = whole as [Triangle, ...Triangle[]];
/**
 * Lies on the diagonal that the first two triangles share, at (0, 5, 2.5).
 */
const middle = first[0]!.map((part, axis) => (part + first[1]![axis]!) / 2) as never;
/**
 * Runs on from triangle to triangle: with three corners in each, the offsets swap every time.
 */
let spread = 0;

// A missing triangle leaves a rim of three corners, which is never guessed. A missing side has
// four, and its 50 of 700 is above the 2% of SURELY_FLAT.
test.for<[fault: string, triangles: readonly Triangle[], isGuessed?: boolean]>([
  ['a triangle is missing', others],
  ['a side is missing', whole.slice(2), true],
  ['a triangle is there twice', [...whole, first]],
  ['a triangle is turned', [first.toReversed(), ...others]],
  ['each triangle has a back', [...whole, ...turn(whole)]],
  ['all is there twice', [...whole, ...whole]],
  [
    'all is there twice, the second a hair beside the first',
    [...whole, ...block([1e-4, 0, 0], [20, 10, 5])],
  ],
  ['a triangle hangs on an edge', [...whole, [first[0]!, first[1]!, [5, 5, 30]]]],
  [
    'a triangle lies far from it',
    [
      ...whole,
      [
        [2000, 0, 0],
        [2001, 0, 0],
        [2000, 1, 0],
      ],
    ],
  ],
  [
    'a large flat face lies below it',
    [...whole, ...block([-9, -9, -9], [50, 50, 50]).slice(8, 10)],
  ],
  [
    'a large sheet lies below it that is raised in the middle by a tenth of a millimetre',
    [
      ...whole,
      ...[0, 1, 2, 3].map((side): Triangle => {
        // Gives (20, 0), (0, -20), (-20, 0) and (0, 20). With a flat back the sheet would add 800
        // * 0.1 / 3, about 27, to the volume.
        const [x, y] = [20, 0, -20, 0, 20].slice(side) as [number, number];
        return [
          [x, y, -9],
          [-y, x, -9],
          [0, 0, -8.9],
        ];
      }),
    ],
  ],
  [
    'a corner lies in the middle of an edge',
    [[first[0]!, middle, first[2]!], [middle, first[1]!, first[2]!], ...others],
  ],
  ['a triangle is a mere line', [...whole, [first[0]!, first[1]!, middle]]],
  [
    'corners are a thousandth of a millimetre apart',
    whole.map((one) => one.map(([x, y, z]) => [x + 0.001 * (spread++ % 2), y, z] as const)),
  ],
])('a surface is closed although %s', ([, triangles, isGuessed = false]) => {
  const mended = mendTriangles(Float32Array.from(triangles.flat(2)))!;
  // The sign depends on the winding, which may come out either way; 0 digits allow a difference
  // below 0.5.
  expect(Math.abs(measureSurface(mended).volume)).toBeCloseTo(1000, 0);
  expect(bodiesOf(mended)).toHaveLength(1);
  expect(mended.isGuessed).toBe(isGuessed);
});

test('blocks that touch are kept beside one with a hole, though one of them is inside out', () => {
  // They meet only in the corner (20, 10, 5), and their volumes of 1000 and -1000 cancel out.
  const touching = [...whole, ...turn(block([20, 10, 5], [20, 10, 5]))];
  const open = block([50, 0, 0], [5, 5, 5]).slice(1);
  const mended = mendTriangles(Float32Array.from([...touching, ...open].flat(2)))!;
  expect(mended.triangles).toHaveLength(3 * 12 * 3);
});

// Blocks that touch share two triangles, back to back: without these, 22 of 24 are left, too many
// for hasRepeats to see a doubled body.
test.for<[what: string, triangles: readonly Triangle[]]>([
  ['a block', whole],
  ['a block that is inside out', turn(whole)],
  ['bars that cross, with the same box and volume', [...leaning, ...mirrored]],
  ['blocks that touch', [...whole, ...block([0, 0, 5], [20, 10, 5])]],
  ['a sheet', whole.slice(0, 2)],
  ['a sheet with backs', [...whole.slice(0, 2), ...turn(whole.slice(0, 2))]],
])('%s stays as it is', ([, triangles]) => {
  expect(mendTriangles(Float32Array.from(triangles.flat(2)))).toBeUndefined();
});
