/*
 * Checks edits that move part of a face: pushing at a point, warping a region and flattening one
 * onto a plane. Most checks pair a place that must have moved with one just outside the reach that
 * must not have. One plate, its top at z = 5, serves many of the tests, which works because an
 * edit returns a new shape. A table of refused calls at the end pins down the error messages.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  Box,
  Circle,
  Cylinder,
  Face,
  type Part,
  Plane,
  type PointLike,
  Polyline,
  Rectangle,
  Shell,
  Sphere,
  Vector,
} from '../index.ts';
import { _regionPoints } from './push-warp-flatten.ts';

const near = (value: number, expected: number, tolerance: number) =>
  assert.ok(Math.abs(value - expected) <= tolerance, `${value} instead of ${expected}`);

const plate = Box(20, 20, 10); // its top lies at 5
/**
 * The highest centre wins, so this finds the top again after an edit has changed its shape, as
 * long as it still lies above the other faces.
 */
const topOf = (part: Part): Face =>
  part.faces().toSorted((a, b) => b.center().z - a.center().z)[0]!;
const top = topOf(plate);
const onTop = (x: number, y: number): Vector => new Vector(x, y, 5);

test('a pushed point arrives, and whatever lies beyond the radius stays', () => {
  // The given point floats 4 above the plate. The push starts from the face below it, at z = 5, so
  // a move by 3 arrives at z = 8 and not at 12.
  const raised = plate.push(top, { at: [2, 0, 9], by: 3, radius: 7 });
  const face = topOf(raised);
  near(face.distanceTo([2, 0, 8]), 0, 1e-9);
  near(face.normalAt([2, 0, 8]).z, 1, 1e-9);
  near(raised.volume, 4000 + Math.PI * (7 - 7 / 6) ** 2, 3); // 3 · (1 − r²)² over its reach
  for (const angle of [0, 1, 2, 3, 4, 5, 6]) {
    const place = onTop(2 + 7.001 * Math.cos(angle), 7.001 * Math.sin(angle));
    near(face.distanceTo(place), 0, 1e-12);
  }
  assert.ok(raised.isValid());
  // The box spans x from 2 to 42 and so cuts through the middle of the bump at x = 2. What stays
  // is 12 · 20 · 10 = 2400 of the plate and half of the bump.
  const left = raised.cut(Box(40, 20, 40).translate([22, 0, 0])); // through the top of the bump
  near(left.volume, 2400 + (raised.volume - 4000) / 2, 1e-2);
  assert.ok(plate.push(top, { to: [0, 0, 3] }).area > plate.area + 5); // up to the edges
});

test('a face leans at a point towards a normal, with or without a move', () => {
  const wanted = new Vector(0.3, 0.1, 1);
  for (const by of [null, 2]) {
    const part = plate.push(top, { at: [1, 1, 5], by, normal: wanted, radius: 8 });
    const place = onTop(1, 1).add([0, 0, by ?? 0]);
    near(topOf(part).distanceTo(place), 0, 1e-9);
    near(topOf(part).normalAt(place).angleTo(wanted), 0, 1e-5);
  }
});

test('a region of a face moves, or is pressed onto a plane, and the rest stays', () => {
  for (const continuity of ['crease', 'g2'] as const) {
    const part = plate.warp(top, Rectangle(12, 8), -2, { continuity: continuity as 'G2' });
    near(topOf(part).distanceTo([0, 0, 3]), 0, 1e-9);
    near(topOf(part).distanceTo(onTop(6.01, 0)), 0, 1e-12);
    // If the whole region of 12 by 8 sank by 2, the part would lose 192. It must lose less,
    // because the border blends back to the old height, yet still more than 70.
    assert.ok(part.volume < 3930 && part.volume > 4000 - 2 * 96, `${part.volume}`);
  }
  // The box reaches up to x = −8, which leaves a cap of the ball with its tip at x = −10. The
  // plane at −9.6 lies inside the ball over the whole region, as the sphere is at −√91 ≈ −9.54
  // where the circle of radius 3 meets it.
  const dome = Sphere(10).intersect(Box(30, 30, 30).translate([-23, 0, 0]));
  const wall = dome.faces().find((face) => face.geomType === 'sphere')!;
  const flat = wall
    .toShell()
    .flatten(
      wall,
      Circle(3).on(new Plane([-9, 0, 0], null, [1, 0, 0])),
      new Plane([-9.6, 0, 0], null, [1, 0, 0]),
    );
  const [face] = flat.faces();
  near(face!.distanceTo([-9.6, 0.3, 0.3]), 0, 1e-6);
  near(face!.normalAt([-9.6, 0, 0.5]).x, -1, 1e-6);
  // This point is on the ball, since 84 + 16 = 100, and 4 from the axis, so it lies outside the
  // pressed circle and must not have moved.
  near(face!.distanceTo([-Math.sqrt(84), 4, 0]), 0, 1e-7);
});

test('edges within a region stay, with whatever the face leaves out', () => {
  const drilled = plate.cut(Cylinder(2, 30));
  // The region is the whole top face, whose outline and hole both bound it. The face may rise to 5
  // + 2 = 7 between them, but the rim of the hole and the outer corners keep their place.
  const part = drilled.warp(topOf(drilled), topOf(drilled), 2);
  const rim = part.edges().filter((edge) => edge.geomType === 'circle' && edge.center().z > 4);
  near(rim[0]!.radius, 2, 1e-12);
  near(part.bbox().max.z, 7, 1e-6);
  assert.ok(topOf(part).distanceTo(onTop(10, 10)) < 1e-12);
});

test('faces of earlier versions are found, sheets stay sheets, and sketches become some', () => {
  const raised = plate.push(top, { at: [-4, 0, 5], by: 1, radius: 3 });
  const bottom = plate.faces().find((face) => face.center().z < -4)!;
  const both = raised.push(bottom, { by: 1, radius: 3 });
  near(both.volume - raised.volume, raised.volume - plate.volume, 1e-2);
  // The face passed in belongs to the plate, not to the raised part. The circle covers x from 2 to
  // 8 and the earlier bump −7 to −1, so they do not overlap and the height is 5 + 2.
  near(topOf(raised.warp(top, Circle(3).translate([5, 0, 0]), 2)).distanceTo([5, 0, 7]), 0, 1e-9);
  const dent = Rectangle(20, 20).push(Rectangle(20, 20).faces().one(), { by: -1 });
  assert.equal(dent.constructor, Shell);
  assert.throws(
    () => plate.push(Box(3, 3, 3).faces()[0]!, { by: 1 }),
    /is not a face of this part$/,
  );
});

test('regions are outlines or corners', () => {
  // The result is a flat list of x, y and z: four corners give 12 numbers, and a circle is sampled
  // at 32 points to give 96. Corners given in two dimensions get z = 0.
  assert.equal(_regionPoints(Rectangle(2, 2), 'warp').length, 12);
  assert.equal(_regionPoints(Circle(2), 'warp').length, 96);
  assert.deepEqual(
    _regionPoints(
      [
        [0, 0],
        [1, 0],
        [0, 1],
      ],
      'warp',
    ),
    [0, 0, 0, 1, 0, 0, 0, 1, 0],
  );
});

const sideOf = (part: Part): Face => part.faces().find((face) => face.geomType === 'cylinder')!;
const onSide = new Plane([10, 0, 0], null, [1, 0, 0]);

test('round faces change where their seam was', () => {
  const post = Cylinder(10, 40);
  const dented = post.push(sideOf(post), { at: [10, 0, 0], by: -1, radius: 5 });
  const flat = post.flatten(
    sideOf(post),
    Rectangle(6, 6).on(onSide),
    new Plane([9, 0, 0], null, [1, 0, 0]),
  );
  const ball = Sphere(10);
  const top = Circle(4).translate([0, 0, 10]);
  const stood = ball.flatten(ball.faces().one(), top, new Plane([0, 0, 9]));
  const changed: readonly (readonly [Part, PointLike])[] = [
    [dented, [9, 0, 0]],
    [flat, [9, 0, 0]],
    [stood, [0, 0, 9]],
  ];
  for (const [part, point] of changed) {
    assert.ok(part.isValid());
    assert.deepEqual(part.check(), []);
    // An edit may leave the round side in several faces, so the nearest of them all is measured.
    // The volume bounds then show that a little was removed and the rest of the body kept.
    near(Math.min(...part.faces().map((face) => face.distanceTo(point))), 0, 1e-6);
    const whole = part === stood ? ball : post;
    assert.ok(part.volume < whole.volume && part.volume > 0.98 * whole.volume);
  }
});

const plain = Cylinder(10, 40);
const bevelled = plain.chamfer(plain.edges(), 2); // its bevels hold the seam
/**
 * Each edit is wrapped in a function so that it throws inside its own test and not while the table
 * is built. Patterns that begin with ^ also check which method the message names.
 */
const refusals: readonly (readonly [edit: () => unknown, message: RegExp])[] = [
  [
    () => plate.push(top, { by: 1, to: [0, 0, 9] }),
    /^push: give the move as by or as to, not both$/,
  ],
  [() => plate.push(top, {}), /^push: give the move: by/],
  [() => plate.push(top, { at: [10, 0, 5], by: 1 }), /^push: the point lies on an edge/],
  [() => plate.push(top, { by: 1, radius: 0 }), /^push: the radius must be positive, got 0$/],
  [() => plate.push(top, { by: 1, radius: 12 }), /an edge of the face, which stays where it is/],
  [() => plate.push(top, { by: 1, normal: [1, 0, 0] }), /^push: the normal must point to the side/],
  [() => plate.push(top, { normal: [0, 0, 0] }), /^push: the normal must not be zero$/],
  [() => plate.push(null as never, { by: 1 }), /^push: face must be a Face, got null$/],
  [
    () => plate.warp(top, Rectangle(2, 2), 1, { continuity: 'C5' as never }),
    /^warp: continuity is one of "crease", "G1", "G2", got "C5"$/,
  ],
  [
    () => plate.warp(top, Polyline([0, 0], [1, 0], [1, 1]), 1),
    /^warp: the region's wire is not closed$/,
  ],
  [
    () =>
      plate.warp(
        top,
        [
          [0, 0],
          [1, 0],
        ],
        1,
      ),
    /^warp: the region needs three points or more$/,
  ],
  [
    () => bevelled.push(sideOf(bevelled), { at: [10, 0, 0], by: 1, radius: 5 }),
    /the seam of the face .* lies within 5 of the point/,
  ],
  [
    () => bevelled.warp(sideOf(bevelled), Rectangle(4, 4).on(onSide), 1),
    /the region lies across the seam of the face/,
  ],
  [() => plate.warp(top, 'all' as never, 1), /or a list of points, got string$/],
  [
    () => plate.warp(top, Rectangle(2, 2).fuse(Rectangle(2, 2).translate([5, 0, 0])), 1),
    /^warp: the region sketch has 2 regions; give one$/,
  ],
];
// Each row becomes a test of its own, named by its pattern, so one failing refusal does not hide
// the others.
for (const [edit, message] of refusals) {
  test(`an edit of a face is refused: ${message.source}`, () => assert.throws(edit, { message }));
}
