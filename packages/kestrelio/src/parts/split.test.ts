/*
 * Checks splitting, sectioning and slicing against volumes and areas that follow from elementary
 * geometry. Two tables drive loops that register one test per row, and their parts come from
 * factories called inside the test, so a construction that throws fails its own row alone. The
 * remaining tests cover the refusals with their messages, a section whose outline touches itself,
 * and the positions of slicing planes.
 */
import { expect, test } from 'vitest';
import {
  Box,
  Cone,
  Cylinder,
  type Face,
  type Part,
  Plane,
  Pos,
  Rectangle,
  Shell,
  Sphere,
  Torus,
  X,
} from '../index.ts';

const cube = () => Box(10, 10, 10);
const round = (part: Part): Face =>
  part
    .faces()
    .filter((face) => !face.isPlanar)
    .one();
/**
 * A planar Face handed to split is taken as an endless plane, so toShell is needed to reach the
 * code for sheets.
 */
const sheetOf = (size: number) => Rectangle(size, size).faces().one().toShell();
/**
 * Volume of a cylinder as high as the cube, which is what a round wall through the cube encloses.
 */
const tube = (radius: number) => 10 * Math.PI * radius ** 2;

/**
 * Volumes follow from the cube spanning -5 to 5: a plane at z = 2 leaves 3 × 100 above and 7 × 100
 * below. A cylinder's normals point away from its axis, so above is the outside, while the wall of
 * a hole faces the axis and swaps the two. The sheet of 12 reaches only x = 6 and misses the
 * second cube at 15 to 25, yet both cubes must be halved.
 */
const splits: readonly (readonly [
  what: string,
  part: () => Part,
  tool: () => Plane | Face | Shell,
  above: number,
  below: number,
])[] = [
  ['a plane', cube, () => Plane.XY.offset(2), 300, 700],
  ['a plane through a seam', () => Cylinder(5, 10), () => Plane.XZ, tube(5) / 2, tube(5) / 2],
  ['a sheet', cube, () => sheetOf(30).translate([0, 0, -1]), 600, 400],
  ['a sheet that ends inside', cube, () => sheetOf(3), 500, 500],
  ['a round wall', cube, () => round(Cylinder(4, 30)), 1000 - tube(4), tube(4)],
  ['a round wall that ends inside', cube, () => round(Cylinder(4, 2)), 1000 - tube(4), tube(4)],
  ['the wall of a hole', cube, () => round(cube().cut(Cylinder(2, 10))), tube(2), 1000 - tube(2)],
  [
    'a free-form wall that ends inside',
    cube,
    () => round(Cylinder(4, 2)).toShell().toNurbs(),
    1000 - tube(4),
    tube(4),
  ],
  [
    'a sheet beside one of two pieces',
    () => cube().fuse(cube().translate([20, 0, 0])),
    () => sheetOf(12),
    1000,
    1000,
  ],
];
for (const [what, part, tool, above, below] of splits) {
  test(`splits a part along ${what}, in front of it first`, () => {
    const pieces = part().named('Lid').split(tool(), 'both');
    expect(pieces.map(({ name }) => name)).toEqual(['Lid', 'Lid']);
    expect(pieces[0].volume).toBeCloseTo(above, 5);
    expect(pieces[1].volume).toBeCloseTo(below, 5);
    expect(pieces.every((piece) => piece.isValid())).toBe(true);
  });
}

test('keeps the wanted side alone, and tells why there is none', () => {
  const part = cube();
  expect(part.split(Plane.XY.offset(2), 'below').volume).toBeCloseTo(700);
  expect(part.split(sheetOf(30).translate([0, 0, 2]), 'below').volume).toBeCloseTo(700);
  expect(() => part.split(Plane.XY.offset(9))).toThrow(
    'split: nothing of the part lies above the plane',
  );
  // A plane and a sheet take different routes through split, and both must refuse an unknown side.
  for (const tool of [Plane.XY, sheetOf(30)]) {
    expect(() => part.split(tool, 'left' as 'above')).toThrow(
      new RangeError('keep must be "above", "below" or "both"'),
    );
  }
  // At z = 5 the sheet lies flush with the top face, so one side would have no volume.
  const aside = sheetOf(30).translate([0, 0, 5]);
  expect(() => part.split(aside)).toThrow('split: the surface does not cut through the part');
  // The cube's corners are about 8.66 from its centre, so a sphere of radius 20 removes
  // everything.
  expect(() => part.cut(Sphere(20)).split(Plane.XY)).toThrow('split: the part is empty');
});

/**
 * The ring reaches from radius 7 to 13: seen from above its section is (169 - 49)π = 120π, and
 * through its axis two circles of 9π each. Where a bead or rim merely touches the plane, only the
 * 4 × 4 wall may count, hence 16. The slanted plane stretches a circle of 4π by √2.
 */
const sections: readonly (readonly [
  what: string,
  part: () => Part,
  plane: Plane,
  area: number,
  faces: number,
])[] = [
  ['walls', cube, Plane.XY, 100, 1],
  ['a face', cube, Plane.XY.offset(5), 100, 1],
  ['a step', () => cube().fuse(Box(4, 4, 20)), Plane.XY.offset(5), 100, 1],
  ['a hole', () => cube().cut(Cylinder(2, 10)), Plane.XY, 100 - 4 * Math.PI, 1],
  ['a ring, seen from its axis', () => Torus(10, 3), Plane.XZ, 18 * Math.PI, 2],
  ['a ring, seen from above', () => Torus(10, 3), Plane.XY, 120 * Math.PI, 1],
  [
    'a wall below the top of a bead, which touches the plane',
    () => Box(4, 4, 20).fuse(Torus(10, 3)),
    Plane.XY.offset(3),
    16,
    1,
  ],
  [
    'a wall below a sharp rim, which touches the plane',
    () => Box(4, 4, 20).fuse(Cone(10, 8, 2).cut(Cone(6, 8, 2))),
    Plane.XY.offset(1),
    16,
    1,
  ],
  ['the bottom of a groove', () => Box(40, 40, 10).cut(Torus(10, 3)), Plane.XY.offset(3), 1600, 1],
  [
    'a slanted cylinder',
    () => Cylinder(2, 30),
    new Plane([0, 0, 0], null, [1, 0, 1]),
    4 * Math.PI * Math.SQRT2,
    1,
  ],
];
for (const [what, part, plane, area, faces] of sections) {
  test(`draws the section through ${what}`, () => {
    const sketch = part().section(plane);
    expect(sketch.area).toBeCloseTo(area, 6);
    expect(sketch.faces()).toHaveLength(faces);
    // The sketch must face the way the plane does, not just have the right area.
    expect(sketch.faces()[0]!.normalAt().dot(plane.zDir)).toBeCloseTo(1);
  });
}

test('cuts a part into two loops that touch in a point', () => {
  // A lemniscate: the inner walls of the ring touch the plane.
  const { area } = Torus(10, 3).section(new Plane([7, 0, 0], null, [1, 0, 0]));
  // Height of the section at y: the ring's tube has radius 3 around a circle of radius 10. At y =
  // 0 the distance is exactly 3 and the height 0, which is where the loops touch.
  const height = (y: number) => {
    const away = Math.hypot(7, y) - 10;
    return 2 * Math.sqrt(Math.max(0, 9 - away * away));
  };
  const steps = 200_000;
  // The section ends where the plane x = 7 leaves the outer radius of 13, at about y = 10.95. The
  // midpoint sum covers one loop, so it is doubled below.
  const end = Math.sqrt(13 ** 2 - 7 ** 2);
  let expected = 0;
  for (let i = 0; i < steps; i += 1) expected += (height(((i + 0.5) * end) / steps) * end) / steps;
  expect(area).toBeCloseTo(2 * expected, 3);
});

test('slices a part in the middles of layers', () => {
  const stepped = cube().fuse(Box(4, 4, 10).moved(Pos(0, 0, 10)));
  const heights = (step: number) =>
    stepped.slices(step).map(({ plane, area }) => [plane.origin.z, Math.round(area)]);
  // The part spans z = -5 to 15, so layers of 8 have their middles at -1, 7 and 15. The last only
  // meets the top face and gives no slice.
  expect(heights(8)).toEqual([
    [-1, 100],
    [7, 16],
  ]);
  expect(
    cube()
      .slices(4, X)
      .map(({ plane }) => plane.origin.x),
  ).toEqual([-3, 1]);
  // Middles fall at 0, 10, 20 and 30, and the two in the gap between the cubes are left out.
  const apart = cube().fuse(cube().translate([0, 0, 30]));
  expect(apart.slices(10)).toHaveLength(2);
  expect(() => cube().slices(0)).toThrow('slices: the step must be positive');
  expect(() => cube().section(Plane.XY.offset(6))).toThrow(RangeError);
  expect(() => Sphere(5).section(Plane.XY.offset(5))).toThrow('only touches it');
});
