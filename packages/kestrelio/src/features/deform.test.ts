/*
 * Checks twisting, tapering, bending and flattening on solids, sheets, curves and points. The
 * solids at the top are built once and shared, so the tests count on a deformation leaving its
 * source unchanged. Expected volumes and lengths come from closed formulas, while the kinds of
 * faces and edges show what stayed exact and where a shape was divided. The last test pins the
 * messages for refused input.
 */
import { describe, expect, test } from 'vitest';
import {
  Axis,
  bend,
  Box,
  Cylinder,
  type Edge,
  GridLocations,
  Line,
  type Part,
  Plane,
  Rectangle,
  type Shape,
  Sphere,
  taper,
  Text,
  twist,
  unfold,
  unroll,
  Vector,
  Wire,
  X,
  Y,
  Z,
} from '../index.ts';
import { _extent } from './deform-shapes.ts';

/**
 * Counts faces by kind, so that a plain box gives { plane: 6 }.
 */
const kindsOf = (shape: Shape) =>
  Object.fromEntries(
    [...Map.groupBy(shape.faces(), (face) => face.geomType)].map(([kind, of]) => [kind, of.length]),
  );

const box = Box(10, 20, 40);
const rounded = box.fillet(box.edges(), 2);
const letters = Text('Qi', 20)
  .extrude(3)
  .fuse(Box(50, 30, 2));
/**
 * Laid along X, the direction in which the bends below run. The turn about Z comes first, while
 * the pipe still stands upright, and moves its seam round by 37 degrees.
 */
const pipe = Cylinder(5, 100).cut(Cylinder(4, 110)).rotate(Z, 37).rotate(Y, 90);
const tube = Cylinder(10, 20).cut(Cylinder(9, 30));
/**
 * (5² - 4²) × 100 × π.
 */
const VOLUME_OF_PIPE = 900 * Math.PI;

describe('a deformation gives the volume that it must', () => {
  // A twist keeps the volume. A taper to 0.5 scales the cross-section from 1 to 0.25, on average
  // (1 + 0.5 + 0.25) / 3 = 1.75 / 3; one to 2 that ends halfway gives 7/3 on the lower 4000 and 4
  // on the upper. A bend keeps lengths in its plane only: with the top of the bar held at radius
  // 200 / π, the middle lies 1 further out and grows by π / 200. The half tube is unrolled at its
  // outer radius 10, so it becomes 10π long, 1 thick and 20 high.
  const cases: Record<string, readonly [make: () => Part, volume: number]> = {
    'a twisted box': [() => twist(box, 90), 8000],
    'a box that is twisted twice round': [() => twist(box, 720), 8000],
    'a box that is twisted in its middle': [() => twist(box, -90, { start: -5, end: 10 }), 8000],
    'a box that is twisted around a slanting axis': [
      () => twist(box, 60, { axis: new Axis([1, 2, 3], [1, 1, 0]) }),
      8000,
    ],
    'a half-twisted box with rounded edges': [
      () => twist(rounded, 90, { start: 0 }),
      rounded.volume,
    ],
    'twisted letters': [
      () => twist(letters, 100, { axis: X, start: -10, end: 10 }),
      letters.volume,
    ],
    'a tapered box': [() => taper(box, 0.5), (8000 * 1.75) / 3],
    'a box that widens up to its middle': [() => taper(box, 2, { end: 0 }), 4000 * (7 / 3 + 4)],
    'a taper with a hole beside its axis': [
      () => taper(box.cut(Cylinder(2, 50).translate([2, 5, 0])), 0.5),
      ((200 - 4 * Math.PI) * 40 * 1.75) / 3,
    ],
    'a bent bar': [() => bend(Box(100, 10, 2), 300), 2000],
    'a bent bar of which the top keeps its length': [
      () => bend(Box(100, 10, 2), 90, { plane: new Plane([0, 0, 1], [1, 0, 0], [0, -1, 0]) }),
      2000 * (1 + Math.PI / 200),
    ],
    'a bent pipe': [() => bend(pipe, 90, { radius: 30, start: -20 }), VOLUME_OF_PIPE],
    'bent letters': [
      () => bend(letters, 60),
      letters.volume * (1 - (letters.center().z * Math.PI) / 150),
    ],
    'half a tube, laid flat': [
      () => unroll(tube.cut(Box(30, 30, 30).translate([15, 0, 0])), { radius: 10 }),
      Math.PI * 10 * 20,
    ],
  };
  for (const [name, [make, volume]] of Object.entries(cases)) {
    test(name, () => {
      // Built inside the test, so that a failing deformation fails its own case and not the whole
      // group.
      const part = make();
      expect(part.check()).toEqual([]);
      // The ratio makes the tolerance relative, the same for small and large volumes.
      expect(part.volume / volume).toBeCloseTo(1, 6);
    });
  }
});

test('keeps exact what stays flat or round', () => {
  const bored = box.cut(Cylinder(3, 50));
  // The four sides warp, but the ends stay flat and the hole, which is centred on the axis, turns
  // into itself.
  expect(kindsOf(twist(bored, 90))).toEqual({ bspline: 4, plane: 2, cylinder: 1 });
  expect(kindsOf(twist(Sphere(5), 90))).toEqual({ sphere: 1 });
  // Flat sides lean inwards and remain planes, while the hole narrows to a cone.
  expect(kindsOf(taper(bored, 0.5))).toEqual({ plane: 6, cone: 1 });
  // Only the top and bottom curve; the two ends and the two long sides remain flat.
  expect(kindsOf(bend(Box(100, 10, 2), 90))).toEqual({ plane: 4, cylinder: 2 });
  const elbow = bend(pipe, 180);
  expect(kindsOf(elbow)).toEqual({ torus: 2, plane: 2 });
  // Its seam lies askew, and isn't in the way of what comes later.
  const [half] = [elbow.split(Plane.XZ)].flat();
  // The pipe bends within the XZ plane, so that plane cuts the elbow into equal halves.
  expect((half as Part).volume).toBeCloseTo(VOLUME_OF_PIPE / 2, 6);
});

test('divides the faces only where the range ends within the part', () => {
  const standing = box.translate([0, 0, 20]);
  const twisted = twist(standing, 90, { start: 0, end: 20 });
  // The box stands from 0 to 40, so only the end at 20 falls inside it: four sides become eight,
  // plus bottom and top. The start at 0 meets the bottom and divides nothing.
  expect(twisted.faces()).toHaveLength(10);
  // Index 0 takes the lowest face and -1 the highest.
  const [bottom, top] = [Z, Z].map((axis, at) => twisted.faces().sortBy(axis).at(-at)!);
  expect([...bottom!.center()]).toEqual([0, 0, 0].map((zero) => expect.closeTo(zero, 6)));
  const { size } = top!.bbox();
  // Beyond the range the whole 90 degrees apply, so 10 by 20 has become 20 by 10.
  expect([size.x, size.y]).toEqual([expect.closeTo(20, 6), expect.closeTo(10, 6)]);
});

test('what is picked before a deformation is found after it', () => {
  // Picked on the plain box, before the colour, the name and the twist, and still expected to lead
  // to the top of the result.
  const top = box.faces().top().one();
  const twisted = twist(box.colored('red').named('grip'), 30);
  expect([twisted.name, twisted.color]).toEqual(['grip', 'red']);
  expect(twisted._ownFaces(top)).toEqual([twisted.faces().top().one()._f]);
  expect(twisted._ownEdges(top)).toHaveLength(4);
});

test('a bent sheet unfolds to what it was', () => {
  const sheet = Box(60, 30, 2).cut(...GridLocations(10, 10, 2, 2).mul(Cylinder(2, 5)));
  const flat = unfold(bend(sheet, 90, { radius: 8, start: -10 }));
  expect(flat.volume / sheet.volume).toBeCloseTo(1, 6);
  expect([...flat.bbox().size]).toEqual([60, 30, 2].map((side) => expect.closeTo(side, 5)));

  // The sheet is 60 long and turns by a quarter: 60 / (π / 2) = 120 / π, about 38.2.
  const radius = 120 / Math.PI;
  const rolled = bend(sheet, 90);
  // The bend starts at x = -30 and curls upwards, so its centre lies one radius above that end.
  const axis = new Axis([-30, 0, radius], [0, 1, 0]);
  const unrolled = unroll(rolled, { radius, axis, start: [-30, 0, 0] });
  expect(unrolled.volume / sheet.volume).toBeCloseTo(1, 6);
  // Comparing corners checks the place as well as the size.
  for (const corner of ['min', 'max'] as const) {
    expect(unrolled.bbox()[corner].distanceTo(sheet.bbox()[corner])).toBeLessThan(1e-4);
  }
});

test('sketches become sheets, and curves and points come back as what they were', () => {
  const ribbon = twist(Rectangle(4, 30).named('ribbon').colored('red'), 90, { axis: Y });
  expect([ribbon.constructor.name, ribbon.name, ribbon.color]).toEqual(['Shell', 'ribbon', 'red']);

  const line = Line([5, 0, 0], [5, 0, 20]);
  // One full turn at radius 5 over a rise of 10, about 32.97 long. The line is 20 long, so 5 on
  // either side stays straight.
  const helix = Math.hypot(10, 2 * Math.PI * 5);
  const range = { start: 5, end: 15 };
  const edge: Edge = twist(line, 360, range);
  expect(edge.length).toBeCloseTo(10 + helix, 4);
  const wire: Wire = twist(new Wire([line]), 360, range);
  // A wire keeps the pieces apart where the range ends, whereas the edge above comes back joined
  // into one.
  expect(wire.edges().map((piece) => piece.geomType)).toEqual(['line', 'bspline', 'line']);
  expect(wire.length).toBeCloseTo(10 + helix, 4);
  // After a full turn the far end is back where it was.
  expect(wire.end.isClose([5, 0, 20])).toBe(true);
  // A quarter turn at radius 10 takes 5π, about 15.7, so the arc runs from 4.3 to 20. The line
  // lies in the plane that keeps its length, hence still 100.
  const arc = bend(new Wire([Line([-50, 0, 0], [50, 0, 0])]), -90, { radius: 10, end: 20 });
  expect(arc.edges().map((piece) => piece.geomType)).toEqual(['line', 'circle', 'line']);
  expect(arc.length).toBeCloseTo(100, 9);

  // Halfway through the range the turn is 45 degrees.
  const point: Vector = twist([1, 0, 5], 90, { start: 0, end: 10 });
  expect(point.isClose([Math.SQRT1_2, Math.SQRT1_2, 5])).toBe(true);
  const points: Vector[] = twist([[1, 0, -5], new Vector(1, 0, 50)], 90, { start: 0, end: 10 });
  expect(points[0]!.isClose([1, 0, -5])).toBe(true); // it may belong to a larger part
  // Beyond the end a point gets the whole 90 degrees and keeps its height.
  expect(points[1]!.isClose([0, 1, 50])).toBe(true);
});

test('tells how far shapes reach along any axis', () => {
  const reach = (shape: Part | Edge, direction: Vector) =>
    _extent(shape, new Vector(1, 0, 0), direction.normalized()).map(
      (one) => Math.round(one * 1e6) / 1e6,
    );
  expect(reach(box, new Vector(-1, 0, 0))).toEqual([-4, 6]);
  // A slanting direction takes the path that turns the shape. The origin (1, 0, 0) lies 0.707107
  // along it, which shifts -5 and 5.
  expect(reach(Sphere(5), new Vector(1, 1, 0))).toEqual([-5.707107, 4.292893]);
  // The seam runs from pole to pole, so its extremes are at the ends of the curve.
  const arc = Sphere(5).edges({ seams: true })[0]!;
  expect(reach(arc, new Vector(0, 0, 1))).toEqual([-5, 5]);
});

test('refuses what can’t be deformed, and says why', () => {
  const bar = Box(100, 10, 2);
  // A string given to `toThrow` needs only to occur in the message, so some entries hold just a
  // part. The casts to `never` let wrong types past the compiler to reach the checks at run time.
  const cases: readonly (readonly [make: () => unknown, message: string])[] = [
    [() => twist(box, 0), 'twist: angle is 0; nothing to do'],
    [() => twist(box, Infinity), 'twist: angle must be a finite number of degrees'],
    [() => twist(box, '90' as never), 'twist: angle must be a number of degrees'],
    [
      () => twist('box' as never, 90),
      'twist: expected a Part, a Shell, an Edge, a Wire or points, got string',
    ],
    [() => twist([1, NaN, 0], 90), 'points must have finite coordinates'],
    [() => twist([1, 0, 0], 90), 'twist: give start and end for points'],
    [() => twist(box, 90, { start: NaN }), 'twist: start and end must be finite numbers'],
    [() => twist(box, 90, { start: 3, end: 1 }), 'twist: end (1) must lie beyond start (3)'],
    [
      () => twist(box, 90, { start: 30, end: 50 }),
      'twist: the range 30 to 50 does not reach the part, which spans -20 to 20 (distances along the axis from its origin)',
    ],
    [() => twist(box, 90, { tolerance: 0 }), 'twist: tolerance must be a positive number'],
    [() => taper(box, 1), 'taper: scale is 1; nothing to do'],
    [() => taper(box, -1), 'taper: scale must be a positive number (1 keeps the size)'],
    [() => taper(box, null as never), 'taper: scale must be a number'],
    [() => bend(bar, -400), 'bend: angle must be less than 360 degrees'],
    [() => bend(bar, 90, { radius: 0 }), 'bend: radius must be a positive number'],
    [() => bend(bar, 90, { plane: X as never }), 'bend: plane must be a Plane (xDir along'],
    [() => bend(bar, 90, { radius: 9, start: 0, end: 9 }), 'give radius with start or end'],
    [() => bend(bar, 90, { radius: 90 }), '90 degrees at the radius 90 take 141.372 mm'],
    [() => bend(Box(100, 10, 40), 300), 'and would fold onto itself'],
    [() => bend(bar, 270, { radius: 5, start: -20 }), 'bend: the bent part runs into itself'],
    [() => unroll(box, undefined as never), 'unroll: radius must be a number'],
    [() => unroll(box, { radius: 9, axis: [0, 0, 1] as never }), 'unroll: axis must be an Axis'],
    [() => unroll(tube, { radius: 10 }), 'all the way round the axis'],
  ];
  for (const [make, message] of cases) expect(make).toThrow(message);
});
