/*
 * Checks lofts by comparing volumes, areas, face counts and error messages with values worked out
 * by hand. Small helpers place discs and squares at a height, so a row of sections reads as radius
 * or side followed by z. The expected volumes come from formulas for cones, pyramids and rings, or
 * from a numeric sum where the wall is a known cubic. Closed sections are expected to give a
 * solid, open ones a sheet.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  Box,
  CenterArc,
  Circle,
  Cylinder,
  Ellipse,
  Line,
  loft,
  type LoftOptions,
  makeFace,
  Part,
  Plane,
  Polyline,
  Rectangle,
  Shell,
  Sphere,
  Spline,
  ThreePointArc,
  Z,
} from '../index.ts';

const near = (value: number, expected: number, tolerance = 1e-6) =>
  assert.ok(Math.abs(value - expected) <= tolerance, `${value} instead of ${expected}`);

const at = (z: number) => [0, 0, z] as const;
const disc = (radius: number, z: number) => Circle(radius).translate(at(z));
const square = (side: number, z: number) => Rectangle(side, side).translate(at(z));

test('a barrel is the same, however its circles are drawn', () => {
  const drawn = (radius: number, z: number) => {
    // The points lie 22.5° apart, so the turn by 33° below puts the start between two of them.
    // Sections thus differ in their curves and also in where they begin.
    const angles = Array.from({ length: 16 }, (_, i) => (i * Math.PI) / 8);
    const points = angles.map((t) => [radius * Math.cos(t), radius * Math.sin(t), z] as const);
    return makeFace(Spline(points, { closed: true }));
  };
  const turned = (radius: number, z: number) => drawn(radius, z).rotate(Z, 33); // begins between two points
  for (const options of [{}, { endTangent: Z.direction }]) {
    const barrel = loft([disc(10, 0), disc(25, 40), disc(10, 80)], options).volume;
    for (const [low, middle, high] of [
      [disc, drawn, disc],
      [drawn, disc, drawn],
      [disc, turned, drawn],
      [turned, drawn, disc],
    ] as const) {
      const solid = loft([low(10, 0), middle(25, 40), high(10, 80)], options);
      near(solid.volume / barrel, 1, 5e-4);
      assert.deepEqual(solid.check(), []);
    }
  }
  for (const size of [8, 60]) {
    const large = [disc(10 * size, 0), drawn(25 * size, 40 * size), disc(10 * size, 80 * size)];
    assert.deepEqual(loft(large).check(), []); // splines stand for circles, and miss large ones by more
  }
});

test('a skin with a tangent has no crease where its sections begin', () => {
  const oval = Ellipse(30, 18).translate(at(0));
  for (const sections of [
    [oval, disc(12, 40)],
    [oval, disc(25, 40), disc(12, 80)],
  ]) {
    const solid = loft(sections, { endTangent: Z.direction });
    const wall = solid.faces().find(({ isPlanar }) => !isPlanar)!;
    const top = solid.bbox().max.z;
    for (const share of [0.3, 0.6, 0.9]) {
      // The two points lie just on either side of y = 0, at x = 40 and so outside the oval. A
      // smooth wall has nearly the same normal for both, while a crease would turn one against the
      // other.
      const sides = [1e-4, -1e-4].map((y) => wall.normalAt([40, y, share * top])); // they begin at y = 0
      near(sides[0]!.angleTo(sides[1]!), 0, 0.01);
    }
  }
});

test('regions loft to a solid', () => {
  // A frustum holds h/3 · (A + B + √(A · B)): here 6/3 · (16 + 4 + 8) = 56, and for the discs
  // below 2 · (4 + 1 + 2) · π = 14π.
  near(loft([square(4, 0), square(2, 6)]).volume, 56);
  near(loft([disc(2, 0), disc(1, 6)]).volume, 14 * Math.PI);
  // The side is 2 + 8 t (1 − t) wide.
  near(loft([square(2, 0), square(4, 6), square(2, 12)]).volume, 137.6);
  // Straight faces make two frusta of 6/3 · (4 + 16 + 8) = 56 each. The smooth loft holds more,
  // since its sides bulge past those lines: 12 times the integral of (2 + 8t(1 − t))² is 137.6.
  near(loft([square(2, 0), square(4, 6), square(2, 12)], { ruled: true }).volume, 112);
  const [face] = disc(1, 6).faces();
  near((loft([disc(2, 0).faces()[0]!.outerWire(), face!]) as Part).volume, 14 * Math.PI);
  const spout = loft([square(2, 0), disc(Math.SQRT2, 3)]);
  assert.ok(spout.isValid());
  assert.equal(spout.faces().length, 6);
});

test('sections that lie in no plane make solids with curved ends', () => {
  const wavy = (size: number, z: number) =>
    Spline(
      Array.from({ length: 8 }, (_, i) => {
        const angle = (i * Math.PI) / 4;
        return [size * Math.cos(angle), size * Math.sin(angle), z + (i % 2) * 0.2 * size];
      }),
      { closed: true },
    );
  for (const size of [0.1, 10, 1000]) {
    const prism = loft([wavy(size, 0), wavy(size, 2 * size)]) as Part;
    const shadow = Spline(
      Array.from({ length: 180 }, (_, i) => {
        const { x, y } = wavy(size, 0).pointAt(i / 180);
        return [x, y];
      }),
      { closed: true },
    );
    // Both ends have the same shape, one moved up by 2 · size, so their waves cancel out. The
    // volume is then the area seen from above times that height, and the quotient makes the
    // tolerance the same for all sizes.
    near(prism.volume / (makeFace(shadow).area * 2 * size), 1, 1e-5);
    assert.ok(prism.isValid());
    assert.equal(prism.faces().length, 3);
  }
  const mixed = loft([wavy(10, 0), disc(9, 20)]) as Part;
  assert.ok(mixed.isValid());
  assert.equal(mixed.faces().filter((face) => face.isPlanar).length, 1);
  // The solid lies wholly within the ball, its upper rim being √(9² + 20²) ≈ 21.9 from the middle,
  // so the cut must take away exactly its volume.
  const bowl = Sphere(30).cut(mixed);
  near(bowl.volume, Sphere(30).volume - mixed.volume, 0.01);
});

test('a smooth loft that swings out past an end says what helps', () => {
  const flaring = [disc(10, 0), disc(4, 2), disc(4, 30)] as const;
  assert.throws(
    () => loft(flaring),
    /swings out past section 1 and .*; add a section close to that one, or use ruled: true$/,
  );
  assert.ok(loft(flaring, { ruled: true }).isValid());
  // The added disc lies on the straight line between the first two sections: a tenth of the way
  // up, the radius is 10 − 0.1 · 6 = 9.4. This holds the smooth wall near that line where it would
  // swing out.
  assert.ok(loft([flaring[0], disc(9.4, 0.2), ...flaring.slice(1)]).isValid());
  assert.throws(() => loft([disc(5, 0), disc(5, 20), disc(5, 10)]), /follow in another order/);
});

test('holes go through, each with the nearest one', () => {
  // A positive shift also reverses the order in which the holes are listed. Pairing them by index
  // would send the tunnels across each other, while pairing by nearness keeps each at its own x.
  const plate = (z: number, shift: number) =>
    square(10, z).cut(
      [-3, 3].map((x) => Circle(1).translate([x * (shift > 0 ? -1 : 1), shift, z])),
    );
  near(loft([plate(0, 0), plate(5, 1)]).volume, 500 - 10 * Math.PI, 1e-5);
  assert.throws(() => loft([plate(0, 0), square(10, 5)]), /as many holes, got 2, 0/);
});

test('a closed loft is a ring', () => {
  const sections = Array.from({ length: 8 }, (_, i) =>
    Circle(1)
      .on(Plane.XZ)
      .translate([5, 0, 0])
      .rotate(Z, 45 * i),
  );
  const ring = loft(sections, { closed: true });
  assert.ok(ring.isValid());
  near(ring.volume / (10 * Math.PI ** 2), 1, 0.02);
});

test('ends leave along a direction, or continue a face', () => {
  const pin = Cylinder(1, 4);
  const side = pin.faces().find((face) => face.geomType === 'cylinder')!;
  const goingOn = loft([disc(1, 2), disc(2, 6)], { startTangent: side, endTangent: [0, 0, 1] });
  // The wall is a cubic that leaves and arrives upright, as fast as the way is long.
  const speed = Math.sqrt(17);
  const steps = Array.from({ length: 1000 }, (_, i) => (i + 0.5) / 1000);
  // Each slice is the disc's area times the rate at which the height grows. The radius eases from
  // 1 to 2 with no slope at either end, the height gains 4, and √17 is the distance from (1, 2) to
  // (2, 6) in radius and height.
  const slices = steps.map((t) => {
    const radius = 1 + t * t * (3 - 2 * t);
    return Math.PI * radius ** 2 * (24 * t * (1 - t) + speed * (1 - 6 * t * (1 - t)));
  });
  near(goingOn.volume, slices.reduce((sum, slice) => sum + slice, 0) / 1000, 1e-4);
  assert.ok(pin.fuse(goingOn).isValid());
  const upright = (angle: number) => Circle(1).on(Plane.XZ).translate([5, 0, 0]).rotate(Z, angle);
  const halfRing = loft([upright(0), upright(180)], {
    startTangent: [0, 1, 0],
    endTangent: [0, -1, 0],
  });
  near(halfRing.volume / (5 * Math.PI ** 2), 1, 0.02);
  const refuse = (options: LoftOptions, message: RegExp, sections = [disc(1, 0), disc(1, 4)]) =>
    assert.throws(() => loft(sections, options), message);
  refuse({ startTangent: [1, 0, 0] }, /startTangent lies in the plane of the section/);
  refuse({ startTangent: [1, 0, 0], closed: true }, /a closed loft has no ends/);
  refuse({ closed: true }, /needs three sections or more/);
  refuse({ endTangent: [0, 0, 1], ruled: true }, /runs straight to its ends/);
  // The pin is centred on the origin, so its wall ends at z = 2, while the last section lies at z
  // = 4.
  refuse({ endTangent: side }, /endTangent is a face the loft continues.* it lies 2 off the face/);
});

test('open curves loft to a sheet', () => {
  const arc = (z: number) => CenterArc([0, 0, z], 2, 0, 180);
  const sheet = loft([arc(0), arc(3)]);
  assert.ok(sheet instanceof Shell);
  near(sheet.area, 6 * Math.PI);
  // One runs the other way, and has a corner more.
  const bent = loft([Line([0, 0, 0], [4, 0, 0]), Polyline([4, 0, 3], [2, 0, 3], [0, 0, 3])]);
  near((bent as Shell).area, 12);
  assert.throws(() => loft([arc(0), disc(2, 3)]), /all closed or all open/);
  assert.throws(() => loft([arc(0)]), /takes two sections or more, got 1/);
  assert.throws(() => loft([Box(1, 1, 1), arc(0)] as never), /cannot loft through a Part/);
});

test('a sheet follows rails, trimmed and turned as they need', () => {
  const sections = [0, 4].map((y) => Line([0, y, 0], [6, y, 0]));
  const arch = (x: number) => ThreePointArc([x, 0, 0], [x, 2, 1], [x, 4, 0]);
  // This rail runs from the second section to the first and reaches past both, from y = 6 to y =
  // −1. Once trimmed it leaves the plain sheet of 6 by 4.
  const flat = loft(sections, { rails: Line([2, 6, 0], [2, -1, 0]) }) as Shell;
  near(flat.area, 24);
  const vault = loft(sections, { rails: [arch(6).reversed(), arch(0)] }) as Shell;
  near(vault.area, 6 * arch(0).length, 1e-4);
  near(vault.distanceTo([3, 2, 1]), 0, 1e-6);
  const bulge = loft(sections, { rails: [arch(3)] }) as Shell;
  near(bulge.distanceTo([3, 2, 1]), 0, 1e-6);
  near(bulge.distanceTo([0, 2, 0]), 0, 1e-6);

  const refuse = (rails: NonNullable<LoftOptions['rails']>, message: RegExp) =>
    assert.throws(() => loft(sections, { rails }), message);
  refuse([], /rails needs one curve or more/);
  refuse(Line([2, 0, 1], [2, 4, 1]), /loft: rail 1 and section 1 do not meet: they lie 1 apart/);
  refuse(
    Spline([
      [1, 0],
      [2, -2],
      [3, 0],
      [3, 4],
    ]),
    /loft: rail 1 and section 1 cross 2 times, at \(1, 0, 0\) and \(3, 0, 0\)/,
  );
  // The rails meet section 1 at x = 1 and x = 5, but section 2 at x = 5 and x = 1, so they change
  // places on the way.
  refuse(
    [Line([1, 0], [5, 4]), Line([5, 0], [1, 4])],
    /the rails along a section must follow each other in the same order/,
  );
  assert.throws(() => loft([disc(1, 0), disc(1, 2)], { rails: sections }), /takes open sections/);
});
