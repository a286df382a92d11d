/*
 * Builds solids from flat regions by extruding, revolving and tapering, and compares their volumes
 * with closed formulas, so that an error in the kernel calls or in the direction handling shows as
 * a wrong number. Tables pair each case with its expected volume and surface kinds, and a loop
 * turns each row into a test. Other tests cover refusals, the warning for thin solids, the side a
 * region faces and how far a taper can run.
 */
import { expect, test } from 'vitest';
import {
  Axis,
  Circle,
  type Part,
  Plane,
  Polygon,
  Rectangle,
  Rot,
  RoundedRectangle,
  type Sketch,
  makeFace,
  setWarningHandler,
} from '../index.ts';

const { PI } = Math;
/**
 * The normal is square to the x direction, as 1 * 1 + 2 * -0.5 + 0 * 2 = 0, and no part of the
 * frame lines up with the world axes.
 */
const slanted = new Plane([3, 4, 5], [1, 2, 0], [1, -0.5, 2]);
const holed = () => makeFace(Rectangle(20, 10).edges(), Circle(2).edges());
/**
 * Spans x from 6 to 10 and y from -3 to 3, clear of the y axis, so a full turn gives PI * (100 -
 * 36) * 6 = 384 * PI and a quarter turn 96 * PI.
 */
const ring = () => Rectangle(4, 6).translate([8, 0, 0]);

/**
 * A slanted direction sweeps only its share along the normal, hence the factor slanted.zDir.z; the
 * hole's wall is then an extrusion surface, not a round cylinder. The hollow ring follows Pappus:
 * area 5 * PI times the path 2 * PI * 9 of its centre. A full turn leaves no end caps, so torus is
 * its only kind.
 */
const solids: [what: string, make: () => Part, volume: number, kinds: string][] = [
  ['upwards', () => holed().extrude(5), 5 * (200 - 4 * PI), 'cylinder plane'],
  ['downwards', () => holed().extrude(-5), 5 * (200 - 4 * PI), 'cylinder plane'],
  [
    'to both sides',
    () => holed().extrude(5, { both: true }),
    10 * (200 - 4 * PI),
    'cylinder plane',
  ],
  [
    'in a slanted plane and along another direction',
    () =>
      holed()
        .on(slanted)
        .extrude(5, { direction: [0, 0, 1] }),
    5 * (200 - 4 * PI) * slanted.zDir.z,
    'extrusion plane',
  ],
  [
    'around its y axis',
    () => ring().revolve(new Axis([0, 0, 0], [0, 1, 0])),
    384 * PI,
    'cylinder plane',
  ],
  [
    'by a part of a turn, backwards',
    () => ring().revolve(new Axis([0, 0, 0], [0, 1, 0]), -90),
    96 * PI,
    'cylinder plane',
  ],
  [
    'along the axis that it touches',
    () => Rectangle(4, 6, { align: 'min' }).revolve(),
    96 * PI,
    'cylinder plane',
  ],
  [
    'into a ring with a hollow',
    () => makeFace(Circle(3).edges(), Circle(2).edges()).revolve(new Axis([9, 0, 0], [0, 1, 0])),
    2 * PI * 9 * 5 * PI,
    'torus',
  ],
];

for (const [how, make, volume, kinds] of solids) {
  test(`sweeps a region ${how}`, () => {
    const solid = make();
    expect(solid.volume).toBeCloseTo(volume, 6);
    expect(solid.isValid()).toBe(true);
    expect(solid.check()).toEqual([]);
    // The set drops repeats and sorting fixes the order, so the number and order of the faces
    // don't matter.
    expect([...new Set(solid.faces().map((face) => face.geomType))].toSorted().join(' ')).toBe(
      kinds,
    );
  });
}

test('a solid has the name and the colour of its sketch, and is known by its face', () => {
  const sketch = Rectangle(4, 4).named('Foot').colored('red');
  const solid = sketch.extrude(3);
  expect([solid.name, solid.color]).toEqual(['Foot', 'red']);
  // The face that comes from the sketch is the bottom one; it points out of the solid, against the
  // sketch's own normal.
  expect(solid.faces().derivedFrom(sketch).one().normalAt().z).toBe(-1);
});

/**
 * The square is centred, so the default y axis runs through it. The angle and the tilt of the axis
 * are checked before that crossing, which is why those rows get their own messages.
 */
const refusals: [make: (sketch: Sketch) => unknown, message: string][] = [
  [(sketch) => sketch.extrude(0), 'extrude: the amount must not be zero'],
  [(sketch) => sketch.extrude('5' as never), "extrude: amount must be a finite number, got '5'"],
  [
    (sketch) => sketch.extrude(5, { direction: [1, 1, 0] }),
    'extrude: the direction lies in the sketch plane; it must cross the plane (its normal is (0, 0, 1))',
  ],
  [(sketch) => sketch.revolve(null, 0), 'revolve: the angle must not be zero'],
  [(sketch) => sketch.revolve(null, 361), 'revolve: the angle is at most 360 degrees'],
  [
    (sketch) => sketch.revolve(new Axis([0, 0, 0], [0, 1, 1])),
    'revolve: the axis must lie in the sketch plane (it is not parallel to it)',
  ],
  [
    (sketch) => sketch.revolve(),
    "revolve: the axis crosses the region; the default axis is the sketch's local Y axis through its plane origin (0, 0, 0), pass an axis (for example new Axis([0, 0, 0], [0, 1, 0]))",
  ],
];
for (const [make, message] of refusals) {
  test(`refuses with "${message}"`, () => {
    expect(() => make(Rectangle(4, 4))).toThrow(message);
  });
}

// The sine is about 0.001, between the limit for refusing and the one for warning; 10 along that
// direction rises only 10 * 0.001 = 0.01.
test('warns of a solid that a flat direction makes thin', () => {
  const warnings: string[] = [];
  setWarningHandler((text) => warnings.push(text));
  try {
    Rectangle(4, 4).extrude(10, { direction: [1, 0, 0.001] });
  } finally {
    // The handler outlives this test, so it is replaced even when the extrusion throws.
    setWarningHandler((text) => console.warn(text));
  }
  expect(warnings.join()).toContain(
    '0.0573 degrees off the sketch plane, so the solid is only 0.01 thick',
  );
});

// By the right-hand rule all three outlines turn about the opposite of the expected normal, so
// each case needs the flip.
test.for([
  [
    'at z = 5, drawn clockwise',
    [
      [0, 0, 5],
      [0, 1, 5],
      [1, 0, 5],
    ],
    [0, 0, 1],
  ],
  [
    'at x = 0',
    [
      [0, 0, 0],
      [0, 0, 1],
      [0, 1, 0],
    ],
    [1, 0, 0],
  ],
  [
    'at y = 0',
    [
      [0, 0, 0],
      [1, 0, 0],
      [0, 0, 1],
    ],
    [0, 1, 0],
  ],
] as const)('a region %s faces up, or towards +X and +Y', ([, points, normal]) => {
  const sketch = Polygon(points);
  expect(sketch.plane.zDir.distanceTo(normal)).toBeLessThan(1e-12);
  expect(sketch.faces().one().normalAt().distanceTo(normal)).toBeLessThan(1e-12);
  // The triangle has area 0.5, so a height of 2 gives 1; turning the sketch first must not change
  // that.
  expect(sketch.extrude(2).volume).toBeCloseTo(1, 9);
  expect(Rot(10, 20, 30).mul(sketch).extrude(2).volume).toBeCloseTo(1, 9);
});

/**
 * How far a wall at 10 degrees moves sideways per unit of height: about 0.176, so 0.88 over a
 * height of 5.
 */
const lean = Math.tan(PI / 18);
/** The volume of a solid whose section changes as a square does. */
const prismatoid = (height: number, areaAt: (share: number) => number) =>
  (height / 6) * (areaAt(0) + 4 * areaAt(0.5) + areaAt(1));
/**
 * Each dimension loses the wall's shift on both sides: at the top of a height of 5, 20 by 10
 * shrinks to about 18.24 by 8.24. A side of -1 makes it grow instead.
 */
const plateAt = (share: number, height: number, side = 1) =>
  (20 - 2 * side * share * height * lean) * (10 - 2 * side * share * height * lean);

/** What a round corner of 90 degrees lacks of a sharp one, from a radius to another. */
const lostAtCorner = (from: number, to: number) =>
  ((1 - PI / 4) * Math.abs(from ** 3 - to ** 3)) / (3 * lean);
/**
 * An L with five outer corners and one inner corner at (10, 10), which a taper changes in opposite
 * ways.
 */
const angled = () => Polygon([0, 0], [40, 0], [40, 10], [10, 10], [10, 30], [0, 30]);

/**
 * A corner radius changes by lean per unit of height, so 0.5 is used up after about 2.84 and the
 * corner goes on sharp; 0.49 / lean stops just short, with 0.01 left. In the last row the outer
 * radii grow while the inner one shrinks to nothing. Rounding an inner corner adds material, so
 * that term is added, not subtracted.
 */
const tapers: [what: string, make: () => Part, volume: number, kinds: string][] = [
  [
    'inward',
    () => Rectangle(20, 10).extrude(5, { taper: 10 }),
    prismatoid(5, (share) => plateAt(share, 5)),
    'plane',
  ],
  [
    'outward, in a slanted plane',
    () => Rectangle(20, 10).on(slanted).extrude(-5, { taper: -10 }),
    prismatoid(5, (share) => plateAt(share, 5, -1)),
    'plane',
  ],
  [
    'around a hole, which widens',
    () => holed().extrude(5, { taper: 10 }),
    prismatoid(5, (share) => plateAt(share, 5) - PI * (2 + 5 * share * lean) ** 2),
    'cone plane',
  ],
  [
    'to both sides',
    () => Circle(4).extrude(5, { taper: 10, both: true }),
    2 * prismatoid(5, (share) => PI * (4 - 5 * share * lean) ** 2),
    'cone plane',
  ],
  ['to a tip', () => Circle(3).extrude(3, { taper: 45 }), 9 * PI, 'cone plane'],
  [
    'beyond the tips of round corners',
    () => RoundedRectangle(20, 10, 0.5).extrude(-5, { taper: 10 }),
    prismatoid(5, (share) => plateAt(share, 5)) - 4 * lostAtCorner(0.5, 0),
    'cone plane',
  ],
  [
    'all but to the tips of round corners',
    () => RoundedRectangle(20, 10, 0.5).extrude(0.49 / lean, { taper: 10 }),
    prismatoid(0.49 / lean, (share) => plateAt(share, 0.49 / lean)) - 4 * lostAtCorner(0.5, 0.01),
    'cone plane',
  ],
  [
    'beyond the tip of an inner corner',
    () => angled().fillet(0.5).extrude(5, { taper: -10 }),
    angled().extrude(5, { taper: -10 }).volume -
      5 * lostAtCorner(0.5, 0.5 + 5 * lean) +
      lostAtCorner(0.5, 0),
    'cone plane',
  ],
];
for (const [how, make, volume, kinds] of tapers) {
  test(`walls lean ${how}`, () => {
    const solid = make();
    expect(solid.volume).toBeCloseTo(volume, 6);
    expect(solid.check()).toEqual([]);
    expect([...new Set(solid.faces().map((face) => face.geomType))].toSorted().join(' ')).toBe(
      kinds,
    );
  });
}

test('tells how far a taper reaches', () => {
  // The short side closes first: half of 10 divided by lean is 28.36. Small round corners don't
  // lower this limit, as the rounded rectangle below shows.
  expect(() => Rectangle(20, 10).extrude(50, { taper: 10 })).toThrow(
    'extrude: the taper of 10 degrees closes the profile after 28.36 of 50; use a smaller taper or a shorter extrusion',
  );
  expect(() => Circle(5).extrude(6, { taper: 45 })).toThrow('closes the profile after 5 of 6');
  expect(() => RoundedRectangle(20, 10, 1).extrude(50, { taper: 10 })).toThrow('after 28.36 of 50');
  // Two arcs that run on into each other have no lines that would meet in a corner.
  const wavy = Polygon([0, 0], [20, 0], [20, 10], [10, 10], [10, 12], [0, 12]).fillet(1);
  // The step is 2 high and each fillet of radius 1 takes half of it, so the arcs touch. The
  // shrinking one is gone after 1 / lean = 5.671.
  expect(() => wavy.extrude(10, { taper: 10 })).toThrow(
    /uses up a round corner of radius 1 after 5\.671 of 10; draw that corner sharp/,
  );
  // Leaning inward pulls no corner of a rectangle apart, so 'round' is accepted here; leaning
  // outward does, and is refused.
  expect(Rectangle(20, 10).extrude(5, { taper: 10, corners: 'round' }).isValid()).toBe(true);
  expect(() => Rectangle(20, 10).extrude(5, { taper: -10, corners: 'round' })).toThrow(
    "a taper can't round the corners that it pulls apart",
  );
  expect(() => Rectangle(20, 10).extrude(50, { taper: 90 })).toThrow('must be between -90 and 90');
});
