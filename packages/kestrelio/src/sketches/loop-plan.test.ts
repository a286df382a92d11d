/*
 * Checks how closed polygons are sorted into a fill plan and how the kernel turns that plan into
 * faces. Squares of known size go through `plan` with their signed areas, then through `build` as
 * line segments on the XY plane. The polygon tests that `plan` relies on are tried alone first,
 * and hand-written plans reach the fallback and the failure paths.
 */
import { expect, test } from 'vitest';
import { Plane } from '../index.ts';
import { k } from '../kernel/module.ts';
import { type LoopPlan, build, plan } from './loop-plan.ts';
import { type Point2, overlappingBoxes, pointInPolygon, polygonsCross } from './polygons.ts';

/** A square that runs counterclockwise, unless its size is negative. */
function square(x: number, y: number, size: number): Point2[] {
  const across: Point2 = [x + Math.abs(size), y];
  const up: Point2 = [x, y + Math.abs(size)];
  const far: Point2 = [across[0], up[1]];
  return size > 0 ? [[x, y], across, far, up] : [[x, y], up, far, across];
}

/**
 * Half the cross products of neighbouring points; `at(-1)` pairs the first with the last. A unit
 * square gives 1 counterclockwise and -1 clockwise, and `plan` reads that sign as the direction.
 */
const areaOf = (polygon: readonly Point2[]) =>
  polygon.reduce((sum, [x, y], at) => {
    const [before, below] = polygon.at(at - 1)!;
    return sum + (before * y - x * below) / 2;
  }, 0);

/**
 * `curvesOf` makes new segments at each call, because `build` takes them over and may ask for a
 * loop twice: with the others, then alone.
 */
function buildFrom(polygons: readonly (readonly Point2[])[], chosen: LoopPlan) {
  const curvesOf = (loop: number) =>
    polygons[loop]!.map((end, at) =>
      k.create_line_segment([...polygons[loop]!.at(at - 1)!, 0], [...end, 0]),
    );
  return build(chosen, curvesOf, Plane.XY, 'Test');
}

const planned = (polygons: readonly (readonly Point2[])[], rule: 'nonzero' | 'evenodd') =>
  plan(polygons, rule, polygons.map(areaOf));

test('a vertex counts with the points below it', () => {
  const triangle: Point2[] = [
    [0, 0],
    [4, 0],
    [2, 3],
  ];
  // [1, 3] is level with the top, and no vertex lies above it, so no side counts. [-1, 0] is level
  // with the base, whose ends count as below: both slanted sides toggle it, in and out again.
  const points: Point2[] = [
    [2, 1],
    [1, 3],
    [-1, 0],
    [3.9, 1],
  ];
  expect(pointInPolygon(points, triangle)).toEqual([true, false, false, false]);
});

test.each([
  ['one shared corner', square(0, 0, 1), square(1, 1, 1), true],
  ['a shared stretch of a side', square(0, 0, 2), square(2, 1, 2), true],
  ['a gap between them', square(0, 0, 1), square(1.1, 0, 1), false],
  ['one within the other', square(0, 0, 5), square(1, 1, 1), false],
  ['crossing sides', square(0, 0, 2), square(1, 1, 2), true],
])('polygons with %s', (_, a, b, expected) => {
  expect([polygonsCross(a, b), polygonsCross(b, a)]).toEqual([expected, expected]);
});

test('boxes that touch overlap', () => {
  const lo = [0, 5, 1].map((x) => [x, 0]);
  const hi = [1, 6, 2].map((x) => [x, 1]);
  expect(overlappingBoxes(lo, hi)).toEqual([[0, 2]]);
});

// Two 4 by 4 squares that share a 2 by 2 patch give 16 + 16 - 4 = 28 by nonzero, but 16 + 16 - 8 =
// 24 by evenodd, which leaves the patch out.
test.each([
  ['a hole with an island', 'nonzero', [square(0, 0, 9), square(1, 1, -6), square(2, 2, 2)], 49, 2],
  ['the same, all one way round', 'evenodd', [square(0, 0, 9), square(1, 1, 6)], 45, 1],
  [
    'an outline within another one of its way',
    'nonzero',
    [square(0, 0, 9), square(1, 1, 6)],
    81,
    1,
  ],
  ['overlapping strokes', 'nonzero', [square(0, 0, 4), square(2, 2, 4)], 28, 1],
  ['overlapping outlines', 'evenodd', [square(0, 0, 4), square(2, 2, 4)], 24, 2],
  // The second stroke runs through the first one's hole.
  [
    'a stroke across a hole',
    'nonzero',
    [square(0, 0, -9), square(1, 1, 6), square(-1, 2, -3), square(20, 0, 2)],
    81 - 36 + 2 + 2 * 3 - 2 + 4,
    2,
  ],
] as const)('%s, %s', (_, rule, polygons, area, faces) => {
  const sketch = buildFrom(polygons, planned(polygons, rule));
  expect(sketch.area).toBeCloseTo(area, 9);
  expect(sketch.faces().length).toBe(faces);
});

test('outlines that the kernel refuses together are built one by one', () => {
  const apart = [square(0, 0, 1), square(1, 1, 1)];
  // `plan` wouldn't choose 'faces' for outlines that touch. Given by hand, it makes `build` retry
  // each loop alone once the kernel refuses them together; the touching hole is then covered twice
  // and drops out, 9 - 1 = 8.
  const sketch = buildFrom(apart, { kind: 'faces', keep: [0, 1] });
  expect([sketch.area, sketch.faces().length]).toEqual([expect.closeTo(2, 9), 2]);
  const touchingHole = [square(0, 0, 3), square(0, 1, 1)];
  expect(buildFrom(touchingHole, { kind: 'faces', keep: [0, 1] }).area).toBeCloseTo(8, 9);
});

test('a failure frees the curves', () => {
  const made: number[] = [];
  const attempt = (keep: number[], fails: boolean) => () => {
    const curvesOf = (loop: number) => {
      if (fails && loop === 1) throw new Error('no curve');
      made.push(k.create_line_segment([0, 0, 0], [1, loop, 0]));
      return made.slice(-1);
    };
    return build({ kind: 'faces', keep }, curvesOf, Plane.XY, 'Test');
  };
  expect(attempt([0], false)).toThrow(/^Test: .*\(the outlines must be planar and closed\)/);
  expect(attempt([0, 1], true)).toThrow('no curve');
  expect(attempt([], false)).toThrow('Test: nothing to draw (the outlines enclose no area)');
  for (const curve of made) expect(() => k.curve_parameter_range(curve)).toThrow('it was freed');
  // One curve from each of the first two attempts, as an empty `keep` asks for none. Without this
  // count the loop above would also pass with nothing made.
  expect(made.length).toBe(2);
});
