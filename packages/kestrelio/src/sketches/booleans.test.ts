/*
 * Checks the Booleans of sketches against areas worked out by formula and against counts of faces
 * and edges. One loop runs a table of cases, so a new case needs only a row. Further tests call
 * the detour by thin slabs directly, look at pieces that touch in a corner, go through the
 * operands that are refused and cross two ellipses.
 */
import { expect, test } from 'vitest';
import {
  Box,
  Circle,
  Ellipse,
  GridLocations,
  Plane,
  Rectangle,
  RegularPolygon,
  type Sketch,
} from '../index.ts';

const { PI, sqrt } = Math;
const plate = () => Rectangle(20, 10);
const beside = (sketch: Sketch, x: number) => sketch.translate([x, 0, 0]);
/**
 * The same plane seen from behind: sketches on it may be combined with those on XY, but their
 * faces have to be turned first.
 */
const below = Plane.XY.flipped();
const slanted = new Plane([3, 4, 5], [1, 2, 0], [1, -0.5, 2]);
// What a disc of radius 6 has in common with a strip that is 10 wide.
const disc = 36 * PI - 2 * (36 * Math.acos(5 / 6) - 5 * sqrt(11));

/**
 * The counts show what an area can't: plates shifted by 20 share a side and must merge into one
 * face with 4 edges, while a shift by 30 leaves a gap of 10 and two faces. Six holes add one edge
 * each to the plate's 4, which makes 10.
 */
const results: [what: string, make: () => Sketch, area: number, faces: number, edges: number][] = [
  ['neighbours as one', () => plate().fuse(beside(plate(), 20)), 400, 1, 4],
  ['distant ones side by side', () => plate().fuse(beside(plate(), 30)), 400, 2, 8],
  [
    'a list of holes',
    () => plate().cut(GridLocations(4, 4, 3, 2).mul(Circle(1))),
    200 - 6 * PI,
    1,
    10,
  ],
  ['a cut in two', () => plate().cut(Rectangle(2, 30)), 180, 2, 8],
  ['nothing after all was cut off', () => plate().cut(Rectangle(30, 30)), 0, 0, 0],
  ['what both cover', () => plate().intersect(Circle(6)), disc, 1, 4],
  ['nothing in common', () => plate().intersect(beside(Circle(6), 50)), 0, 0, 0],
  [
    'what only another one covers',
    () => Circle(6).xor(plate().fuse(Circle(6)).on(below)),
    200 - disc,
    2,
    8,
  ],
  ['what one covers alone', () => plate().xor(Circle(6)), 200 + 36 * PI - 2 * disc, 4, 12],
  [
    'a hole by a region that faces the other way',
    () => plate().cut(Circle(3).on(below)),
    200 - 9 * PI,
    1,
    5,
  ],
  ['a union with one', () => plate().on(below).fuse(Circle(6)), 200 + 36 * PI - disc, 1, 8],
  [
    'the same in a slanted plane',
    () => plate().on(slanted).fuse(Circle(6).on(slanted)),
    200 + 36 * PI - disc,
    1,
    8,
  ],
  ['a union with an empty one', () => plate().cut(plate()).fuse(Circle(1)), PI, 1, 1],
];

for (const [what, make, area, faces, edges] of results) {
  test(`combines regions: ${what}`, () => {
    const sketch = make();
    expect(sketch.area).toBeCloseTo(area, 8);
    expect([sketch.faces().length, sketch.edges().length]).toEqual([faces, edges]);
    expect(sketch.check()).toEqual([]);
    for (const face of sketch.faces()) {
      // A result faces the way of the sketch that the method was called on, even where the other
      // one faces the opposite way.
      expect(face.normalAt().distanceTo(sketch.plane.zDir)).toBeLessThan(1e-9);
    }
  });
}

// Flat Booleans seldom leave work to the slabs, so the fallback is called here by itself. The
// numbers 0, 1 and 2 are union, difference and intersection, as the words beside them say. Unlike
// a flat cut, it throws when nothing remains.
test('thin slabs give the same regions', () => {
  const [a, b] = [plate().on(slanted), Circle(6).on(slanted)];
  expect(a._slabBoolean(b, 0, 'fuse').area).toBeCloseTo(200 + 36 * PI - disc, 8);
  expect(a._slabBoolean(b, 2, 'intersect').area).toBeCloseTo(disc, 8);
  expect(() => a._slabBoolean(plate().on(slanted), 1, 'cut')).toThrow('cut: the result is empty');
});

test('pieces that touch at a corner alone stay two', () => {
  // The square's corners reach the plate's long sides at (0, 5) and (0, -5). It takes 50 of 200
  // away, so each half keeps 75, or a volume of 150 at a height of 2.
  const touching = plate().cut(RegularPolygon(5, 4));
  expect(touching.faces().length).toBe(2);
  expect(
    touching
      .extrude(2)
      .solids()
      .map(({ volume }) => volume),
  ).toEqual([150, 150].map((v) => expect.closeTo(v, 9)));
});

// The number is refused while the operands are gathered, the Part when their types are checked,
// and the last one when the planes are compared.
test.for([
  [() => plate().cut(5 as never), 'cannot cut a number with a Sketch: both sides must be sketches'],
  [() => plate().fuse([Circle(2), Box(1, 1, 1)]), 'cannot fuse a Part with a Sketch'],
  [
    () => plate().fuse(Circle(2).on(Plane.XY.offset(1))),
    'cannot fuse sketches in different planes; place both on the same plane first',
  ],
] as const)('refuses other operands: %#', ([make, message]) => {
  expect(make).toThrow(message);
});

test('ellipses may stand or lie', () => {
  const [lying, standing] = [Ellipse(4, 2), Ellipse(2, 4)];
  const common = lying.intersect(standing).area;
  // Ellipses with half axes a and b, crossed at a right angle, share 4ab·atan(b/a), here about
  // 14.84.
  expect(common).toBeCloseTo(4 * 4 * 2 * Math.atan(1 / 2), 8);
  expect(lying.fuse(standing).area).toBeCloseTo(16 * PI - common, 8);
});
