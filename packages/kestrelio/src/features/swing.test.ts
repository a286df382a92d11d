/*
 * Checks swung, offset, thickened, merged, filleted and chamfered shapes against volumes, areas
 * and positions that follow from plain geometry. Swings that make solids come from a table of
 * functions with their expected volumes, and one loop turns each row into a test. The later tests
 * stand alone and build their own shapes. They count on boxes being centred on the origin, both to
 * pick a top face and for the heights they expect.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  Box,
  chamfer,
  Circle,
  Cylinder,
  Ellipse,
  fillet,
  Line,
  merge,
  offset,
  Part,
  Plane,
  Rectangle,
  RoundedRectangle,
  Shell,
  type Sketch,
  swing,
  thicken,
} from '../index.ts';

/**
 * The tolerance is relative above 1 and absolute below: 1728 may be off by about 0.00017, 0 by
 * 1e-7.
 */
const near = (value: number, expected: number, tolerance = 1e-7) =>
  assert.ok(
    Math.abs(value - expected) <= tolerance * Math.max(1, Math.abs(expected)),
    `${value} instead of ${expected}`,
  );
const { PI } = Math;

/** A profile in the XZ plane, its centre at a distance from the Z axis. */
const beside = (sketch: Sketch, x: number) => sketch.translate([x, 0, 0]).on(Plane.front);

// Each is as large as its outline's area, scaled to the middle of the profile, says.
const swings: readonly (readonly [string, () => Part | Shell, volume: number])[] = [
  ['a ring', () => swing(beside(Circle(1), 5), Circle(7)), 2 * PI * 5 * PI],
  ['an oval ring', () => swing(beside(Circle(1), 10), Ellipse(10, 5)), (2 * PI * 50 * PI) / 10],
  ['a frame', () => swing(beside(Rectangle(1, 2), 5), Rectangle(10, 10)), 80],
  ['a block on the axis', () => swing(beside(Rectangle(4, 2), 2), Rectangle(10, 10)), 128],
  [
    'a tube',
    () => swing(beside(Circle(2).cut(Circle(1)), 6), RoundedRectangle(12, 8, 2)),
    ((2 * (96 - (4 - PI) * 4)) / 36) * 6 * 3 * PI,
  ],
];
// Shapes are built inside their test, so one that throws fails only that test. The block, for
// example, reaches from the axis to x = 4 while the outline crosses at 5: its section is 100 *
// (4/5)² = 64, times the height 2 makes 128.
for (const [name, make, volume] of swings) {
  test(`a profile swings to ${name}`, () => {
    const part = make() as Part;
    near(part.volume, volume);
    assert.ok(part.isValid());
  });
}

test('an open curve swings to a sheet', () => {
  const cone = swing(Line([5, 0, 0], [3, 0, 4]), Circle(5));
  assert.ok(cone instanceof Shell);
  // A cone frustum's side is PI * (5 + 3) times its slant, the root of 2² + 4².
  near(cone.area, PI * 8 * Math.sqrt(20));
});

test('profiles elsewhere, and outlines that do not go around, are refused', () => {
  const ring = beside(Circle(1), 5);
  // The outline is read before the profile, so each bad profile gets a good outline; otherwise the
  // outline's error would come first.
  for (const [run, message] of [
    [() => swing(Circle(1).translate([5, 0, 0]), Circle(5)), /must lie in the XZ plane \(draw it/],
    [() => swing(beside(Circle(1), 0.5), Circle(5)), /\(x >= 0\), it reaches x = -0.5$/],
    [() => swing(Line([0, 0, 1], [0, 0, 2]), Circle(5)), /the profile lies on the Z axis$/],
    [() => swing(ring, Circle(2).translate([9, 0, 0])), /must go around the Z axis once/],
    [() => swing(ring, Line([5, 0, 0], [0, 5, 0])), /the outline must be closed/],
  ] as const) {
    assert.throws(run, { name: 'RangeError', message });
  }
});

test('shapes of all kinds are offset', () => {
  near(offset(Box(10, 10, 10), 1, { corners: 'sharp' }).volume, 12 ** 3);
  near(offset(Box(10, 10, 10), -1).volume, 8 ** 3);
  near(offset(Cylinder(5, 10), 1, { corners: 'round' }).bbox().size.x, 12, 1e-6);
  near(offset(Rectangle(4, 4), 1, { corners: 'sharp' }).area, 36);
  near(offset(Line([0, 0], [4, 0]), 1).center().y, 1);
  // Only the top face's centre, at z = 2, is above 1; those of the sides are at 0.
  const top = Box(4, 4, 4)
    .faces()
    .find((face) => face.center().z > 1)!;
  near(offset(top, 3).center().z, 5);
  assert.throws(
    () => offset(top.toShell() as never, 3, { corners: 'round' }),
    /\(it takes no options\)/,
  );
  assert.throws(
    () => offset('part' as never, 1),
    /^TypeError: offset takes a part, .* not a string$/,
  );
  // Moving faces 2 from the centre inwards by 3 leaves nothing. Any error class will do, as long
  // as the message names offset.
  assert.throws(() => offset(Box(4, 4, 4), -3), /^\w+: offset: /);
});

test('faces and sheets are thickened, and parts merged', () => {
  const face = Box(4, 5, 6)
    .faces()
    .find((one) => one.center().z > 1)!;
  near(thicken(face, 2).bbox().max.z, 5);
  // The thickness is shared between the sides: 20 * 2 = 40, but the top rises only from 3 to 4.
  const both = thicken(face, 2, { both: true });
  near(both.volume, 40);
  near(both.bbox().max.z, 4);
  assert.throws(
    () => thicken(Box(1, 1, 1) as never, 1),
    /not a Part; use shell\(\) or offset\(\) for parts$/,
  );
  // The boxes touch at x = 1 without overlapping, so the volumes simply add up.
  const [a, b] = [Box(2, 2, 2), Box(2, 2, 2).translate([2, 0, 0])];
  near(merge([a], [b]).volume, 16);
  assert.throws(() => merge([a]), /^RangeError: merge needs two or more parts, got 1$/);
  assert.throws(() => merge('a' as never, a), /^TypeError: merge takes parts, not a string$/);
});

test('corners of one sketch and edges of a part are rounded and cut off', () => {
  const square = Rectangle(4, 4);
  // Each rounded corner loses 1 - PI / 4, so four take 4 - PI from 16.
  near(fillet([...square.vertices()], 1).area, 12 + PI);
  near(chamfer(square.vertices()[0]!, 1).area, 15.5);
  const box = Box(2, 2, 2);
  near(fillet(box.edges()[0]!, 1).volume, 8 - 2 * (1 - PI / 4));
  // Equal squares, but two separate sketches.
  const mixed = [square.vertices()[0]!, Rectangle(4, 4).vertices()[1]!];
  assert.throws(() => fillet(mixed, 1), /do not all belong to one sketch; call sketch.fillet\(/);
});
