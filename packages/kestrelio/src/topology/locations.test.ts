/*
 * Checks where patterns put their copies, in which order, and what they refuse. Most layouts stand
 * in a table of name, maker and expected points, which assertPoints compares one by one. The rest
 * cover products with locations, patterns and shapes, moving a pattern as a whole, and the errors
 * for arguments of the wrong kind.
 */
import assert from 'node:assert/strict';
import { inspect } from 'node:util';
import { describe, expect, test } from 'vitest';
import {
  Box,
  GridLocations,
  HexLocations,
  Line,
  Locations,
  Plane,
  PolarLocations,
  Pos,
  Rot,
  ShapeList,
  Y,
} from '../index.ts';

function assertPoints(pattern: Locations, expected: readonly (readonly number[])[]): void {
  // The length comes first, so that missing or surplus copies fail too. Points are compared by
  // index, which makes the order part of what is tested; the small distance allows for rounding in
  // turns and roots.
  assert.equal(pattern.length, expected.length);
  for (const [at, point] of pattern.points.entries()) {
    expect(point.distanceTo(expected[at]!), `${point} at ${at}`).toBeLessThan(1e-12);
  }
}

/**
 * Half the distance between honeycomb rows at spacing 2, which is the square root of 3. The
 * centred honeycomb thus has its rows at -h and h.
 */
const h = Math.sqrt(3) / 2;

describe('patterns', () => {
  // Each pattern is made by a function, so that an error fails its own test and not the whole
  // file. The computed counts matter: 35 / 10 is cut to 3, while 0.3 / 0.1 falls just short of 3
  // in floating point and still has to give three rows.
  for (const [name, make, points] of [
    [
      'a grid row by row',
      () => GridLocations(10, 20, 3, 2),
      [
        [-10, -10],
        [0, -10],
        [10, -10],
        [-10, 10],
        [0, 10],
        [10, 10],
      ],
    ],
    [
      'a grid from the origin',
      () => GridLocations(10, 20, 2, 1, { centered: false }),
      [
        [0, 0],
        [10, 0],
      ],
    ],
    [
      'a circle without a copy at its end',
      () => PolarLocations(10, 4),
      [
        [10, 0],
        [0, 10],
        [-10, 0],
        [0, -10],
      ],
    ],
    [
      'a half circle with copies at both ends',
      () => PolarLocations(10, 3, { angularRange: 180 }),
      [
        [10, 0],
        [0, 10],
        [-10, 0],
      ],
    ],
    [
      'one copy at the start',
      () => PolarLocations(10, 1, { startAngle: 90, angularRange: 50 }),
      [[0, 10]],
    ],
    [
      'a honeycomb',
      () => HexLocations(2, 2, 2, { centered: false }),
      [
        [0, 0],
        [2, 0],
        [1, 2 * h],
        [3, 2 * h],
      ],
    ],
    [
      'a honeycomb around the origin',
      () => HexLocations(2, 2, 2),
      [
        [-1.5, -h],
        [0.5, -h],
        [-0.5, h],
        [1.5, h],
      ],
    ],
    [
      'as many columns as fit',
      () => GridLocations(10, 1, 35 / 10, 0.3 / 0.1),
      [-1, 0, 1].flatMap((y) => [-10, 0, 10].map((x) => [x, y])),
    ],
    [
      'as many copies on a circle as fit',
      () => PolarLocations(10, 2.9),
      [
        [10, 0],
        [-10, 0],
      ],
    ],
    ['no honeycomb', () => HexLocations(2, 0, 2), []],
    [
      'places of all kinds',
      () => new Locations([1, 2], Pos(3, 4), new Plane([5, 6, 7]), GridLocations(1, 1, 1, 1)),
      [
        [1, 2],
        [3, 4],
        [5, 6, 7],
        [0, 0],
      ],
    ],
  ] as const) {
    test(name, () => assertPoints(make(), points));
  }

  test('need at least one copy', () => {
    assert.throws(() => GridLocations(1, 1, 0, 1), { message: 'counts must be at least 1' });
    // NaN is neither below 1 nor above it, so it tests that the check is written to refuse
    // whatever isn't at least 1.
    assert.throws(() => PolarLocations(1, Number.NaN), { message: 'count must be at least 1' });
  });

  test('turn copies on a circle, unless told otherwise', () => {
    const directions = (rotate: boolean) =>
      PolarLocations(10, 4, { rotate }).map((location) => location.rotateVector([1, 0]).toArray());
    // The second of four copies stands at 90 degrees, where a turned X axis points along Y. The
    // comparison is exact, so a quarter turn may leave no rounding behind.
    assert.deepEqual(directions(true)[1], [0, 1, 0]);
    assert.deepEqual(directions(false)[1], [1, 0, 0]);
  });
});

describe('a pattern times', () => {
  test('a location applies that first', () => {
    // The shift happens before the turn, so the copy at 180 degrees moves outward to -11; applied
    // afterwards, it would land at -9.
    assertPoints(PolarLocations(10, 2).mul(Pos(1, 0)), [
      [11, 0],
      [-11, 0],
    ]);
  });

  test('a pattern is every pair', () => {
    const pairs = GridLocations(10, 1, 2, 1, { centered: false }).mul(
      new Locations([1, 0], [2, 0], [3, 0]),
    );
    assertPoints(pairs, [
      [1, 0],
      [2, 0],
      [3, 0],
      [11, 0],
      [12, 0],
      [13, 0],
    ]);
  });

  test('shapes are copies of all, location by location', () => {
    const shapes = [Box(1, 1, 1), Line([0, 0], [1, 0])];
    const copies = GridLocations(10, 1, 2, 1, { centered: false }).mul(shapes);
    assert.ok(copies instanceof ShapeList);
    // Both shapes come at the first location, then both at the second: the box reaches half a unit
    // left of its place, the line begins at it.
    assert.deepEqual(
      Array.from(copies, (copy) => copy.bbox().min.x),
      [-0.5, 0, 9.5, 10],
    );
    assert.equal(new Locations([5, 0]).mul(shapes[0]!).one().bbox().min.x, 4.5);
  });

  // Numbers in a list mean a point, which is refused like any other value that is no shape.
  for (const wrong of [5, [1, 2], 'text', [5], null]) {
    test(`${inspect(wrong)} is refused`, () => {
      assert.throws(() => new Locations([0, 0]).mul(wrong as never), {
        name: 'TypeError',
        message: 'a pattern applies to locations, shapes and lists of shapes',
      });
    });
  }
});

test('a pattern is moved as a whole, and onto a face', () => {
  const pattern = new Locations([1, 0], [2, 0]);
  assertPoints(pattern.moved(Rot(0, 0, 90)), [
    [0, 1],
    [0, 2],
  ]);
  // The box is centred on the origin, so its top lies at half its height.
  const top = Box(4, 4, 4).faces().facing([0, 0, 1]);
  for (const { z } of pattern.on(top).points) assert.equal(z, 2);
  assert.equal(inspect(pattern), 'Locations(2 locations)');
  // Mapping to strings has to give a plain array, since a pattern can't hold them.
  assert.ok(!(pattern.map(String) instanceof Locations));
});

test('a point is no location, and an axis no plane', () => {
  // The cast gets past the type checker, so that the check at run time is reached.
  const move = () => Box(1, 1, 1).moved([1, 0, 0] as never);
  assert.throws(move, /^TypeError: moved takes a Location .*; translate takes a point$/);
  const mirror = () => Box(1, 1, 1).mirror(Y as never);
  assert.throws(mirror, /^TypeError: mirror takes a plane such as Plane.XZ, not Axis$/);
});
