/*
 * Builds each primitive and compares it with figures from closed formulas, then feeds the
 * constructors input that they must refuse. The rows of the tables become tests of their own, so a
 * failure names its shape. The shapes are built inside the tests by stored functions, so one that
 * throws fails its own test and leaves the others running.
 */
import { expect, test } from 'vitest';
import {
  AnnularSector,
  Box,
  Cone,
  Cylinder,
  type Part,
  Pyramid,
  Sphere,
  Torus,
  Wedge,
} from '../index.ts';

const { PI } = Math;
/**
 * Volumes follow from solid geometry, and the two corners are those of the bounding box after
 * alignment. Half a stump with radii 2 and 1 and height 3 has half of π·3/3·(4 + 2 + 1), which is
 * 3.5π. A slice of a ball between latitudes is cut by level planes: radius 2 from −30° to 30°
 * spans z from −1 to 1 and holds 22π/3, a quarter of which is 22π/12.
 */
const sizes: [what: string, make: () => Part, volume: number, low: number[], high: number[]][] = [
  ['a box', () => Box(10, 20, 30), 6000, [-5, -10, -15], [5, 10, 15]],
  ['a box on its corner', () => Box(1, 2, 3, { align: 'min' }), 6, [0, 0, 0], [1, 2, 3]],
  [
    'a box on its bottom',
    () => Box(2, 2, 3, { align: ['center', null, 'min'] }),
    12,
    [-1, -1, 0],
    [1, 1, 3],
  ],
  ['a cylinder', () => Cylinder(5, 10), 250 * PI, [-5, -5, -5], [5, 5, 5]],
  [
    'a quarter of a cylinder, centred by its box',
    () => Cylinder(10, 4, { arcSize: 90 }),
    100 * PI,
    [-5, -5, -2],
    [5, 5, 2],
  ],
  [
    'a quarter of a cylinder, left where it is',
    () => Cylinder(10, 4, { arcSize: 90, align: null }),
    100 * PI,
    [0, 0, -2],
    [10, 10, 2],
  ],
  ['a cone', () => Cone(6, 0, 9), 108 * PI, [-6, -6, -4.5], [6, 6, 4.5]],
  [
    'half a stump of a cone',
    () => Cone(2, 1, 3, { arcSize: 180, align: null }),
    3.5 * PI,
    [-2, 0, -1.5],
    [2, 2, 1.5],
  ],
  ['a ball', () => Sphere(3), 36 * PI, [-3, -3, -3], [3, 3, 3]],
  [
    'a sector of a ball',
    () => Sphere(3, { arcSize3: 90, align: null }),
    9 * PI,
    [0, 0, -3],
    [3, 3, 3],
  ],
  ['a ring', () => Torus(10, 2), 80 * PI * PI, [-12, -12, -2], [12, 12, 2]],
  [
    'the lower half of a ball',
    () => Sphere(3, { arcSize2: 0, align: null }),
    18 * PI,
    [-3, -3, -3],
    [3, 3, 0],
  ],
  [
    'a slice of a quarter of a ball',
    () => Sphere(2, { arcSize1: -30, arcSize2: 30, arcSize3: 90, align: null }),
    (22 * PI) / 12,
    [0, 0, -1],
    [2, 2, 1],
  ],
  [
    'the upper half of a ring',
    () => Torus(20, 5, { minorStartAngle: 0, minorEndAngle: 180, align: null }),
    500 * PI * PI,
    [-25, -25, 0],
    [25, 25, 5],
  ],
  [
    'a quarter of a ring',
    () => Torus(20, 5, { majorAngle: 90, align: null }),
    250 * PI * PI,
    [0, 0, -5],
    [25, 25, 5],
  ],
  ['a ramp', () => Wedge(10, 4, 3), 60, [-5, -2, -1.5], [5, 2, 1.5]],
  ['a ramp with a flat top', () => Wedge(10, 4, 3, 2), 72, [-5, -2, -1.5], [5, 2, 1.5]],
  ['a tube', () => AnnularSector(2, 3, 4), 20 * PI, [-3, -3, -2], [3, 3, 2]],
  [
    'a sector of a tube',
    () => AnnularSector(2, 3, 4, 90, { align: null }),
    5 * PI,
    [0, 0, -2],
    [3, 3, 2],
  ],
  [
    'a sector without a hole',
    () => AnnularSector(0, 3, 4, 180),
    18 * PI,
    [-3, -1.5, -2],
    [3, 1.5, 2],
  ],
  ['a pyramid', () => Pyramid(4, 6, 3), 24, [-2, -3, -1.5], [2, 3, 1.5]],
];
for (const [what, make, volume, low, high] of sizes) {
  test(`makes ${what}`, () => {
    const part = make();
    // The ratio makes the tolerance relative, so a volume of 6 and one of 6000 are held to the
    // same precision.
    expect(part.volume / volume).toBeCloseTo(1, 9);
    expect(part.isValid()).toBe(true);
    const { min, max } = part.bbox();
    // Corners can't be compared exactly after a translation, so each coordinate gets a matcher
    // that allows for rounding.
    const near = (corner: number[]) => corner.map((one) => expect.closeTo(one, 9));
    expect([min.toArray(), max.toArray()]).toEqual([near(low), near(high)]);
  });
}

/**
 * The string is here because a comparison alone would turn '5' into a number and let it pass.
 */
const unsized = [0, -1, Number.NaN, Infinity, '5', undefined, null];
/**
 * The parameter type never fits any argument position, so the rows need no casts. The cone gets
 * its bad size as height, since a radius of zero is allowed at one of its ends.
 */
const refusals: [what: string, make: (size: never) => unknown, message: string][] = [
  ['Box', (size) => Box(1, size, 1), 'box dimensions must be positive'],
  ['Cylinder', (size) => Cylinder(size, 1), 'radius and height must be positive'],
  ['Cone', (size) => Cone(1, 1, size), 'invalid cone dimensions'],
  ['Sphere', (size) => Sphere(size), 'radius must be positive'],
  ['Torus', (size) => Torus(2, size), 'need 0 < minorRadius < majorRadius'],
  ['Pyramid', (size) => Pyramid(1, 1, size), 'pyramid length, width and height must be positive'],
];
for (const [what, make, message] of refusals) {
  test(`${what} refuses a size that is none`, () => {
    for (const size of unsized) expect(() => make(size as never)).toThrow(message);
  });
}

test('refuses angles and options that make no body', () => {
  // Missing angles take their defaults before the check, which is why a start of 100 is reported
  // together with an end of 90.
  const cases: [() => unknown, string][] = [
    [() => Cone(0, 0, 5), 'invalid cone dimensions'],
    [() => Torus(2, 2), 'need 0 < minorRadius < majorRadius'],
    [() => Sphere(1, { arcSize1: 100 }), 'got 100 and 90'],
    [() => Sphere(1, { arcSize1: 20, arcSize2: 20 }), 'got 20 and 20'],
    [() => Torus(2, 1, { minorEndAngle: 0 }), 'got 0 and 0'],
    [() => Cylinder(1, 1, { arcSize: 361 }), 'Cylinder: arcSize'],
    [() => Sphere(1, { arcSize3: -5 }), 'Sphere: arcSize3'],
    [() => Cylinder(1, 1, { arcsize: 90 } as never), "did you mean 'arcSize'?"],
    [() => Box(1, 1, 1, 1 as never), 'Box() takes 3 positional arguments but 4 were given'],
  ];
  for (const [make, message] of cases) expect(make).toThrow(message);
  // A full turn has to give the whole cylinder, with two caps and one side, and no flat faces
  // where a sector would be cut.
  expect(Cylinder(1, 1, { arcSize: 360 }).faces()).toHaveLength(3);
});
