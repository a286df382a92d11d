/*
 * Extrudes sketched profiles and regions by a length of 1, so that the volumes that come back
 * equal the enclosed areas. Small helpers write the program text: polygon and rectangle give an
 * outline, without pipes holes after it, and build wraps sketch segments together with the region
 * to pick from them. The texts go through one volumes function, which is awaited once and shared
 * by the tests.
 */
import { describe, expect, test } from 'vitest';
import { startPrograms } from '../../fixtures/start-programs.ts';

const { volumes } = await startPrograms();

type Point = readonly [x: number, y: number];

/**
 * The first point becomes the profile's start and the others become absolute lines. The side back
 * to the start comes from close(), so the points needn't repeat the first one.
 */
function polygon(...[first, ...others]: readonly Point[]): string {
  const lines = others.map(([x, y]) => `|> line(endAbsolute = [${x}, ${y}])`);
  return `startSketchOn(XY) |> startProfile(at = [${first![0]}, ${first![1]}]) ${lines.join(' ')} |> close()`;
}

/** A rectangle that runs counterclockwise, unless its height is negative. */
const rectangle = (x: number, y: number, width: number, height: number) =>
  polygon([x, y], [x + width, y], [x + width, y + height], [x, y + height]);

const plate = rectangle(0, 0, 10, 10);
const without = (outline: string, ...holes: readonly string[]) =>
  [outline, ...holes.map((hole) => `|> subtract2d(tool = ${hole})`)].join('\n');

describe('a profile', () => {
  // Enclosed ground counts once, whatever the direction or number of passes. The crossing polygon
  // makes two triangles of 25 that a signed sum would cancel to 0, and the triangle drawn twice
  // would sum to 100. Overlapping holes of 16 each share 4, so 100 - 28 = 72 is left. A hole in a
  // hole gives nothing back, so 100 - 36 = 64.
  test.for<[drawing: string, area: number, profile: string]>([
    ['drawn clockwise', 100, rectangle(0, 10, 10, -10)],
    ['that crosses itself', 50, polygon([0, 0], [10, 10], [10, 0], [0, 10])],
    ['that touches itself', 50, polygon([0, 0], [10, 0], [10, 10], [5, 0], [0, 10])],
    ['with a line there and back', 100, polygon([0, 0], [20, 0], [10, 0], [10, 10], [0, 10])],
    ['with a line of no length', 50, polygon([0, 0], [0, 0], [10, 0], [10, 10])],
    ['drawn twice', 50, polygon([0, 0], [10, 0], [10, 10], [0, 0], [10, 0], [10, 10])],
    ['with a hole', 96, without(plate, rectangle(2, 2, 2, 2))],
    ['with a hole drawn clockwise', 96, without(plate, rectangle(2, 4, 2, -2))],
    ['with a hole that touches its side', 96, without(plate, rectangle(0, 2, 2, 2))],
    ['with a hole that crosses its side', 98, without(plate, rectangle(-1, 2, 2, 2))],
    ['with a hole outside', 100, without(plate, rectangle(20, 2, 2, 2))],
    [
      'with holes that touch at a corner',
      92,
      without(plate, rectangle(2, 2, 2, 2), rectangle(4, 4, 2, 2)),
    ],
    ['with holes that overlap', 72, without(plate, rectangle(2, 2, 4, 4), rectangle(4, 4, 4, 4))],
    ['with a hole in a hole', 64, without(plate, rectangle(2, 2, 6, 6), rectangle(4, 4, 2, 2))],
  ])('%s has an area of %d', async ([, area, profile]) => {
    expect(await volumes(`extrude(${profile}, length = 1)`)).toEqual([area]);
  });

  test.for([
    ['without an area', polygon([0, 0], [10, 0]), 'The sketch encloses no area.'],
    ['with a hole around it', without(plate, rectangle(-5, -5, 20, 20)), 'encloses no area'],
    ['that is open', plate.replace('|> close()', ''), 'open profile'],
  ])('%s is refused', async ([, profile, message]) => {
    await expect(volumes(`extrude(${profile}, length = 1)`)).rejects.toThrow(message);
  });
});

test('copies of a profile have its holes', async () => {
  // The plate is 10 wide and the copies lie 20 apart, so they don't overlap and stay three volumes
  // of 100 - 4 = 96.
  const pattern = 'patternLinear2d(instances = 3, distance = 20, axis = [1, 0])';
  const profile = without(plate, rectangle(2, 2, 2, 2));
  expect(await volumes(`extrude(${profile} |> ${pattern}, length = 1)`)).toEqual([96, 96, 96]);
});

describe('a region of a sketch', () => {
  const line = ([x, y]: Point, [toX, toY]: Point) =>
    `line(start = [var ${x}mm, var ${y}mm], end = [var ${toX}mm, var ${toY}mm])`;
  const circle = (x: number, radius: number) =>
    `circle(start = [var ${x + radius}mm, var 0mm], center = [var ${x}mm, var 0mm])`;
  const square = [
    line([0, 0], [10, 0]),
    line([10, 0], [10, 10]),
    line([10, 10], [0, 10]),
    line([0, 10], [0, 0]),
  ];
  const rings = [circle(0, 10), circle(0, 5)];
  const chain = [circle(0, 10), circle(10, 10)];
  // The line runs 5 beyond the square on both sides and divides it at y = 4 into 10 × 4 and 10 ×
  // 6.
  const halves = [...square, line([-5, 4], [15, 4])];
  const quarters = [...square, line([0, 0], [10, 10]), line([10, 0], [0, 10])];

  // Segments are named by their place in the list, segment0 first, which is how a region can refer
  // to them.
  const build = (segments: readonly string[], region: string) =>
    volumes(`@settings(experimentalFeatures = allow)
      drawing = sketch(on = XY) {
        ${segments.map((segment, at) => `segment${at} = ${segment}`).join('\n')}
      }
      extrude(region(${region}), length = 1)`);

  // Two circles of radius r with centres d apart share 2r²·acos(d / 2r) - (d / 2)·√(4r² - d²).
  // With r = 10 and d = 10 that is about 122.8.
  const lens = 2 * 100 * Math.acos(0.5) - 5 * Math.sqrt(300);

  test.for<[place: string, area: number, segments: readonly string[], at: Point]>([
    ['between two circles', Math.PI * 75, rings, [7, 0]],
    ['in the inner circle', Math.PI * 25, rings, [1, 0]],
    ['where circles overlap', lens, chain, [5, 0]],
    ['beside an overlap', Math.PI * 100 - lens, chain, [-5, 0]],
    ['below a line that crosses all', 40, halves, [5, 2]],
    ['above a line that crosses all', 60, halves, [5, 8]],
    ['between diagonals', 25, quarters, [5, 1]],
  ])('%s has an area of %d', async ([, area, segments, [x, y]]) => {
    const region = `point = [${x}mm, ${y}mm], sketch = drawing`;
    expect(await build(segments, region)).toEqual([expect.closeTo(area)]);
  });

  test('can be named by its segments', async () => {
    const region = 'segments = [drawing.segment0, drawing.segment1]';
    expect(await build(square, region)).toEqual([100]);
    expect(await build(rings, 'segments = [drawing.segment1]')).toEqual([
      expect.closeTo(Math.PI * 25),
    ]);
  });

  test('must enclose its point', async () => {
    await expect(build(square, 'point = [50mm, 0mm], sketch = drawing')).rejects.toThrow(
      'not inside any closed region',
    );
  });

  /** A bar with a round top, of which the arc's radius and its centre say where its ends are, too. */
  const bar = (radius: number, center = -30) =>
    volumes(`@settings(experimentalFeatures = allow)
      bar = sketch(on = XY) {
        bottom = line(start = [var -30mm, var 0mm], end = [var 30mm, var 0mm])
        right = line(start = [var 30mm, var 0mm], end = [var 30mm, var 10mm])
        top = arc(start = [var 30mm, var 10mm], end = [var -30mm, var 10mm], center = [var 0mm, var -30mm])
        left = line(start = [var -30mm, var 10mm], end = [var -30mm, var 0mm])
        coincident([bottom.end, right.start])
        coincident([right.end, top.start])
        coincident([top.end, left.start])
        coincident([left.end, bottom.start])
        verticalDistance([ORIGIN, right.end]) == 10mm
        verticalDistance([ORIGIN, left.start]) == 10mm
        horizontalDistance([ORIGIN, right.end]) == 30mm
        horizontalDistance([left.start, ORIGIN]) == 30mm
        verticalDistance([ORIGIN, top.center]) == ${center}mm
        radius(top) == ${radius}mm
      }
      extrude(region(point = [0mm, 5mm], sketch = bar), length = 1)`);

  test('may have sizes that were rounded', async () => {
    // A bar of 60 × 10 plus the cap above it. The sine of the arc's half angle is 30 / 50, so the
    // sector is 2500·asin(0.6), less the triangle of 30 × 40 = 1200 beneath the cap: about 1008.75
    // in all.
    const area = 600 + 2500 * Math.asin(0.6) - 1200;
    // Where no centre is given, the default of -30 applies. Comparing to 0 digits lets the area be
    // off by less than 0.5.
    for (const [radius, center] of [[50], [50.00001], [50.001], [50.01], [50, -30.0001]]) {
      expect(await bar(radius!, center)).toEqual([expect.closeTo(area, 0)]);
    }
    // Here the ends are too far apart to be joined, and the message has to name a gap below 1 mm.
    await expect(bar(50.2)).rejects.toThrow(/not inside any closed region.* are 0\.\d+ mm apart/);
  });
});
