/*
 * Checks rolling-ball rounds, blends and curve networks against areas worked out by hand, and
 * against distances where the shapes are free-form. The flat floor and the upright wall, each 20 ×
 * 10 and meeting at a right angle along the x axis, serve most of the fillet and blend tests.
 * Later tests cover what is refused, mostly by a part of the message.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  blend,
  Box,
  Cylinder,
  Face,
  Line,
  network,
  Polyline,
  Rectangle,
  ruled,
  type Shell,
  Spline,
  surfaceFillet,
  Vector,
} from '../index.ts';
import { _trimmedFillet } from './sheet-fillet.ts';

/**
 * The tolerance is relative for expected values above 1 and absolute below.
 */
const near = (value: number, expected: number, tolerance = 1e-6) =>
  assert.ok(
    Math.abs(value - expected) <= tolerance * Math.max(1, expected),
    `${value} instead of ${expected}`,
  );
const { PI } = Math;

const floor = ruled(Line([0, 0, 0], [20, 0, 0]), Line([0, 10, 0], [20, 10, 0]));
const wall = ruled(Line([0, 0, 0], [20, 0, 0]), Line([0, 0, 10], [20, 0, 10]));

test('a ball rounds between two faces, which are cut back and sewn to the round when asked', () => {
  // A quarter circle of radius 2 is PI long, and it runs along 20.
  near(surfaceFillet(floor, wall, 2).area, 20 * PI);
  const sheet = surfaceFillet(floor, wall.faces()[0]!, 2, { trim: true });
  // The ball touches each face 2 away from the corner, so each keeps 20 × 8 = 160.
  near(sheet.area, 2 * 160 + 20 * PI);
  assert.deepEqual([sheet.faces().length, sheet.edges().length], [3, 10]);
});

test('the round lies on the sides that are asked for, and closes around a tube', () => {
  const plate = Rectangle(40, 40);
  const tube = Cylinder(5, 20)
    .faces()
    .find((face) => face.geomType === 'cylinder')!;
  // The ball's center circles at 5 + 2 = 7. Integrating 2 PI (7 - 2 cos t) × 2 over a quarter turn
  // gives 2 PI (7 PI - 4).
  const ring = 2 * PI * (7 * PI - 4); // a quarter of a torus' inside
  near(surfaceFillet(plate, tube, 2, { sides: [1, 1] }).area, ring);
  near(surfaceFillet(plate, tube, 2).area, ring); // outside of the pin, though the plate's middle lies within
  const whole = surfaceFillet(plate, tube, 2, { sides: [-1, 1], trim: true });
  // The plate loses a disc of radius 7, which is 49 PI. The tube keeps the 8 from z = -10 to -2,
  // and 2 PI × 5 × 8 = 80 PI.
  near(whole.area, 1600 - 49 * PI + 80 * PI + ring);
  assert.ok(whole.bbox().max.z < 1e-6);
});

test('a round between free-form sheets touches both', () => {
  const curve = (y: number, z: number) =>
    Spline([0, y, z], [7, y, z + 1], [14, y, z - 1], [20, y, z]);
  const bed = ruled(curve(-2, 0), curve(12, 0));
  const round = surfaceFillet(bed, wall, 2);
  for (const share of [0.1, 0.5, 0.8]) {
    // The smallest distance over the round's edges finds the edge on each sheet, whatever order
    // the edges come in.
    const [low, high] = [bed, wall].map((sheet) =>
      Math.min(...round.edges().map((edge) => sheet.distanceTo(edge.pointAt(share)))),
    );
    assert.ok(low! < 1e-6 && high! < 1e-6, `${low}, ${high}`);
  }
});

test('rounds that do not fit are refused', () => {
  assert.throws(
    () => surfaceFillet(floor, wall, 30),
    /surfaceFillet: .*touches both faces nowhere.*sides/s,
  );
  assert.throws(() => surfaceFillet(floor, wall, 0), /the radius must be positive, got 0$/);
  assert.throws(
    () => surfaceFillet(Box(1, 1, 1).edges()[0] as never, wall, 1),
    /takes faces .* not a Edge$/,
  );
  // Raised by 1, this face is far from the round's edge at z = 0, so trimming along that edge has
  // to fail.
  const other = floor.translate([0, 0, 1]).faces()[0]!;
  const [a, b] = [floor, wall].map((sheet) => sheet.faces()[0]!) as [Face, Face];
  const round = surfaceFillet(a, b, 2);
  assert.throws(
    () => _trimmedFillet(other, b, round, 1e-6),
    /do not lie on the faces; trim them yourself$/,
  );
});

const edgeAt = (sheet: Shell, y: number) =>
  sheet.edges().find((edge) => Math.abs(edge.center().y - y) < 1e-6)!;

test('a blend goes on from the borders of two sheets', () => {
  const far = floor.translate([0, 15, 4]);
  const sheet = blend(edgeAt(floor, 10), edgeAt(far, 15));
  const [face] = sheet.faces();
  // Both sheets are level, so a smooth blend has an upright normal at each end; its sign is left
  // open.
  near(Math.abs(face!.normalAt([5, 10, 0]).z), 1);
  near(Math.abs(face!.normalAt([5, 15, 4]).z), 1);
  near(sheet.edges().length, 4);
  assert.throws(
    () => blend(Line([0, 0], [1, 0]), edgeAt(far, 15)),
    /the first edge is a curve, not an edge of a sheet/,
  );
  assert.throws(
    () => blend(edgeAt(floor, 10), Box(1, 1, 1).edges()[0]!),
    /the second edge lies between two faces/,
  );
});

test('a sheet runs through a network of curves, however they are ordered', () => {
  const arch = (y: number) => Spline([0, y, 0], [5, y, 2], [10, y, 0]);
  const us = [arch(0), arch(5), arch(10)];
  // These lines overshoot the arches by 1 at both ends, and the middle one runs at z = 2 to meet
  // their tops.
  const vs = [0, 5, 10].map((x) => Line([x, -1, x === 5 ? 2 : 0], [x, 11, x === 5 ? 2 : 0]));
  const sheet = network([us[2]!, us[0]!.reversed(), us[1]!], [vs[1]!, vs[2]!.reversed(), vs[0]!]);
  // The arch keeps its shape from y = 0 to 10, so the area is its length times 10.
  near(sheet.area, 10 * us[0]!.length, 1e-4);
  for (const curve of us) near(sheet.distanceTo(curve.pointAt(0.3)), 0, 1e-4);
  near(sheet.bbox().max.y, 10, 1e-4); // the borders end it
  // Two edges in one straight line must pass as a single curve; the sheet is then 10 × 4.
  const bent = Polyline([0, 0, 0], [5, 0, 0], [10, 0, 0]);
  near(
    network([bent, Line([0, 4], [10, 4])], [Line([0, 0], [0, 4]), Line([10, 0], [10, 4])]).area,
    40,
  );

  const away = Line([0, 5, 9], [10, 5, 9]);
  assert.throws(
    () => network([us[0]!, away], vs),
    /^RangeError: network: a curve of us .* do not meet/,
  );
  assert.throws(() => network(us[0]! as never, vs), /^TypeError: network: us is a list of curves$/);
  assert.throws(
    () => network(us, [vs[0]!, new Vector(1, 2, 3) as never]),
    /vs holds curves .* not a Vector$/,
  );
  assert.throws(() => network(us, [vs[0]!]), /vs needs two curves or more, got 1$/);
});
