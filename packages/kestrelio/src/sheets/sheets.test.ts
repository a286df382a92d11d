/*
 * Runs the sheet operations on small shapes whose areas and volumes can be worked out by hand, and
 * compares the results with those figures. The builders at the top return a new sheet at each
 * call, so no test depends on what another did to a shape. Refusals are matched by a piece of
 * their message, which makes the wording of those errors part of what is tested.
 */
import { expect, test } from 'vitest';
import {
  Box,
  CenterArc,
  Cylinder,
  type Face,
  Line,
  type Part,
  Plane,
  Rectangle,
  Shell,
  Sphere,
  nurbsSurface,
} from '../index.ts';
import { ext } from '../kernel/module.ts';

/**
 * Copies the faces into a body of their own, so that the sheet does not depend on the solid or
 * sketch they were taken from.
 */
const sheetOf = (faces: Iterable<Face>) =>
  Shell._wrap(ext.copy_faces([...faces].map(({ _f }) => _f)));
const square = () => sheetOf(Rectangle(10, 10).faces());
/**
 * Dropping the planar faces leaves the side of a cylinder without its caps, and a half sphere
 * without its flat base.
 */
const curved = (part: Part) => sheetOf(part.faces().filter((face) => !face.isPlanar));
const wall = () => curved(Cylinder(5, 10));
const dome = () => curved(Sphere(5).split(Plane.XY));
/** A box without its lid. */
const tray = () =>
  sheetOf(
    Box(10, 10, 10)
      .faces()
      .filter((face) => face.normalAt().z < 0.5),
  );
/** A saddle that rises by 2 in two corners. */
const saddle = () => ({
  degrees: [1, 1] as const,
  knots: [
    [0, 0, 1, 1],
    [0, 0, 1, 1],
  ] as const,
  points: [
    [
      [0, 0, 0],
      [0, 10, 2],
    ],
    [
      [10, 0, 2],
      [10, 10, 0],
    ],
  ],
});

/**
 * The wall has radius 5 and height 10, so 1 outward adds (36 - 25) * 10 * π = 110π, and 1 inward
 * (25 - 16) * 10 * π = 90π. The tray grows by 1 on both sides across but only at the floor in
 * height, hence 12 * 12 * 11 around the 1000 inside.
 */
const thick: readonly (readonly [what: string, sheet: () => Shell, by: number, volume: number])[] =
  [
    ['a flat sheet', square, 2, 200],
    ['a flat sheet on its back', square, -2, 200],
    ['a round wall', wall, 1, 110 * Math.PI],
    ['a round wall inward', wall, -1, 90 * Math.PI],
    ['a free-form wall', () => wall().toNurbs(), 1, 110 * Math.PI],
    ['a dome', dome, 1, (2 / 3) * Math.PI * (216 - 125)],
    ['a tray', tray, 1, 12 * 12 * 11 - 1000],
    ['a tray inward', tray, -1, 1000 - 8 * 8 * 9],
  ];
for (const [what, sheet, by, volume] of thick) {
  test(`thickens ${what} along its normals`, () => {
    const part = sheet().thicken(by);
    expect(part.volume).toBeCloseTo(volume, 4);
    expect(part.isValid()).toBe(true);
  });
}

test('puts half of the thickness on each side', () => {
  // The two halves reach from -1 to 1, while the same thickness on one side reaches from 0 to 2.
  const { min, max } = square().thicken(2, { both: true }).bbox();
  expect([min.z, max.z]).toEqual([-1, 1]);
  expect(square().thicken(2).bbox().max.z).toBe(2);
  expect(() => square().thicken(0)).toThrow('thicken: the thickness must not be zero');
  // Moving a dome of radius 5 inward by 6 would pass its centre.
  expect(() => dome().thicken(-6)).toThrow('thicken: ');
});

test('offsets sheets until their faces meet again', () => {
  // Sharp corners give a floor of 12 by 12 and four walls of 12 by 11. Rounded or unextended faces
  // would miss this area.
  expect(tray().offset(1).area).toBeCloseTo(144 + 4 * 12 * 11, 6);
  expect(tray().offset(-1).area).toBeCloseTo(64 + 4 * 8 * 9, 6);
  expect(dome().offset(1).area).toBeCloseTo(72 * Math.PI, 6);
  // Faces that only touch are joined first.
  const loose = Shell._wrap(ext.combine([...tray().faces()].map((face) => face.toShell()._brep)));
  // Unjoined faces would each move alone and leave gaps, with less area than the tray in one
  // piece.
  expect(loose.offset(1).area).toBeCloseTo(144 + 4 * 12 * 11, 6);
  expect(square().offset(0).area).toBeCloseTo(100);
  expect(() => square().offset(Infinity)).toThrow('offset: the distance must be a finite number');
  expect(() => dome().offset(-6)).toThrow('use a smaller distance');
});

test('cuts a sheet along curves on it', () => {
  // The square spans -5 to 5, so a line at x = 2 leaves strips 3 and 7 wide, with areas of 30 and
  // 70.
  const across = Line([2, -5, 0], [2, 5, 0]);
  expect(square().trim(across, [4, 0, 0]).area).toBeCloseTo(30);
  expect(square().trim(across, [-4, 0, 0]).area).toBeCloseTo(70);
  const divided = square().trim(CenterArc([0, 0], 3, 0, 360), 'split');
  expect(divided.faces()).toHaveLength(2);
  expect(divided.area).toBeCloseTo(100);
  // This circle halves the wall at z = 0, and the upper half has an area of 2π * 5 * 5 = 50π.
  const rim = CenterArc([0, 0], 5, 0, 360, Plane.XY);
  expect(wall().trim(rim, [5, 0, 3]).area).toBeCloseTo(50 * Math.PI, 6);
  // The line stops at y = 3, short of the border at 5, and so separates nothing.
  expect(() => square().trim(Line([2, -5, 0], [2, 3, 0]), [4, 0, 0])).toThrow(
    'trim: the curves do not cut the sheet in two',
  );
  // This line runs 1 above the sheet, which is reported as a curve off the faces and not as a
  // failed cut.
  expect(() => square().trim(Line([2, -5, 1], [2, 5, 1]), 'split')).toThrow(
    'move them onto them with project()',
  );
  expect(() => square().trim(across, 'both' as 'split')).toThrow(
    `trim: keep is a point on the side to keep, or "split"; got 'both'`,
  );
});

test('cuts a sheet by parts', () => {
  const pin = Cylinder(2, 4);
  expect(square().cut(pin).area).toBeCloseTo(100 - 4 * Math.PI, 6);
  expect(square().intersect(pin).area).toBeCloseTo(4 * Math.PI, 6);
  // Far from the square, where the boxes do not meet and no boolean is run.
  const aside = pin.translate([20, 0, 0]);
  expect(square().cut(aside).area).toBeCloseTo(100);
  expect(square().intersect(aside).faces()).toHaveLength(0);
  expect(() => square().cut([])).toThrow('cut needs a part');
  expect(() => square().cut(square())).toThrow('a sheet is trimmed by parts');
});

test('turns sheets over, but not what encloses a volume', () => {
  expect(dome().flipped().faces()[0]!.normalAt([0, 0, 5]).z).toBeCloseTo(-1);
  const turned = Rectangle(10, 10).flipped();
  expect([turned.plane.zDir.z, turned.faces()[0]!.normalAt().z]).toEqual([-1, -1]);
  // Turning the normals and the sign of the thickness together gives the same solid as the plain
  // tray thickened by 1.
  expect(tray().flipped().thicken(-1).volume).toBeCloseTo(12 * 12 * 11 - 1000, 4);
  expect(() => sheetOf(Sphere(5).faces()).flipped()).toThrow(
    'flipped: the sheet encloses a volume',
  );
});

test('grows faces past their sides', () => {
  // All four sides grow by 2, giving 14 * 14 = 196; a single side gives 10 * 12 = 120. The wall
  // grows at both rims to a height of 14, which is 2π * 5 * 14 = 140π.
  expect(square().extend(2).area).toBeCloseTo(196);
  const sheet = square();
  expect(sheet.extend(2, { sides: sheet.edges()[0]! }).area).toBeCloseTo(120);
  expect(wall().extend(2).area).toBeCloseTo(140 * Math.PI, 6);
  const box = Box(4, 4, 4);
  const named = box.named('Lid', { faces: box.faces()[0]! });
  expect(named.faces()[0]!.extend(1).name).toBe('Lid');
  const grown = Shell.fromNurbs(saddle()).extend(2, { continuity: 'G1' });
  const { min, max } = grown.bbox();
  expect(min.x).toBeLessThan(-1.9);
  expect(max.y).toBeGreaterThan(11.9);
  // The middle of the saddle is at the mean height of its corners, (0 + 2 + 2 + 0) / 4 = 1, and
  // must stay there when the sides grow.
  expect(grown.faces()[0]!.distanceTo([5, 5, 1])).toBeLessThan(1e-9);
  expect(() => square().extend(-1)).toThrow('extend: the distance must be positive, got -1');
  expect(() => square().extend(1, { continuity: 'G3' as 'G1' })).toThrow(
    `extend: continuity is "natural", "G1" or "G2", got 'G3'`,
  );
  expect(() => square().extend(1, { sides: wall().edges() })).toThrow('does not bound the face');
  expect(() => tray().extend(1)).toThrow('extend: the sheet has 5 faces');
});

test('makes a sheet from NURBS data, and gives the data back', () => {
  const sheet = Shell.fromNurbs(saddle());
  expect(sheet.faces()[0]!.distanceTo([5, 5, 1])).toBeLessThan(1e-9);
  const ball = sheetOf(Sphere(5).faces());
  expect(Shell.fromNurbs(ball.faces()[0]!.nurbs()).area).toBeCloseTo(ball.area, 5);
  const { points, knots, degrees } = saddle();
  // Each entry spoils one thing in valid data. Two points of degree 1 need 2 + 1 + 1 = 4 knots;
  // with four rows the count of 6 is right, but the inner knot 1 comes twice.
  const refusals: readonly (readonly [() => Shell, string])[] = [
    [() => Shell.fromNurbs(5 as never), 'expected a NurbsSurface'],
    [() => nurbsSurface(points, [[0, 0, 1], knots[1]], degrees), 'need 4 knots (got 3)'],
    [() => nurbsSurface(points, [[0, 0, 1, 0], knots[1]], degrees), 'must be finite and rise'],
    [
      () => nurbsSurface([...points, ...points], [[0, 0, 1, 1, 2, 2], knots[1]], degrees),
      'the knot 1 along u comes more than 1 times',
    ],
    [() => nurbsSurface(points, knots, [2, 1]), 'the degree along u'],
    [() => nurbsSurface([points[0]!, [[0, 0, 0]]], knots, degrees), 'equally long'],
    [
      () =>
        nurbsSurface(points, knots, degrees, [
          [1, 0],
          [1, 1],
        ]),
      'one positive weight',
    ],
  ];
  for (const [make, message] of refusals) expect(make).toThrow(message);
});
