/*
 * Tests `extrude` and `revolve` on regions, which become solids, and on open curves, which become
 * sheets of type `Shell`. Areas, volumes and bounding boxes are compared with values worked out by
 * hand, and wrong input with the start or a part of its message.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  Axis,
  CenterArc,
  Circle,
  extrude,
  type ExtrudeOptions,
  Line,
  Part,
  Plane,
  Polyline,
  revolve,
  Shell,
  type PointLike,
} from '../index.ts';

const near = (value: number, expected: number, tolerance = 1e-9) =>
  assert.ok(Math.abs(value - expected) <= tolerance, `${value} instead of ${expected}`);

const nearBox = (shape: Part | Shell, low: PointLike, high: PointLike) => {
  const { min, max } = shape.bbox();
  assert.ok(min.distanceTo(low) < 1e-6 && max.distanceTo(high) < 1e-6, `${shape.bbox()}`);
};

test('a region extrudes to a solid, whatever it is given as', () => {
  const [face] = Circle(2).faces();
  // The same disc as a sketch, a face, a wire, a single closed edge and a list of edges; each must
  // give 4 * PI * 5.
  for (const profile of [Circle(2), face!, face!.outerWire(), face!.edges()[0]!, face!.edges()]) {
    const part = extrude(profile, 5);
    assert.ok(part instanceof Part);
    near(part.volume, 20 * Math.PI, 1e-6);
  }
  near(extrude(Circle(2), 5, { both: true }).volume, 40 * Math.PI, 1e-6);
});

test('an open curve extrudes to a sheet, square to itself or along a direction', () => {
  const line = Line([0, 0], [3, 0]);
  const pull = (amount: number, options?: ExtrudeOptions) => extrude(line, amount, options);
  nearBox(pull(-5), [0, 0, -5], [3, 0, 0]);
  // With `both` the sheet reaches 5 to either side, so the sign of the amount makes no difference.
  nearBox(pull(-5, { both: true }), [0, 0, -5], [3, 0, 5]);
  // The direction is brought to unit length, (0, 0.6, 0.8), before the amount of 5 scales it to
  // (0, 3, 4).
  nearBox(pull(5, { direction: [0, 3, 4] }), [0, 0, 0], [3, 3, 4]);
  // A line along z has no upward direction square to itself, so y is taken.
  nearBox(extrude(Line([0, 0, 0], [0, 0, 2]), 5), [0, 0, 0], [0, 5, 2]);

  const arc = extrude(CenterArc([0, 0], 2, 0, 180), 5, { taper: 0 });
  assert.ok(arc instanceof Shell);
  near(arc.area, 10 * Math.PI, 1e-6);
  assert.equal(arc.faces().one().geomType, 'cylinder');
  const chain = extrude(Polyline([0, 0], [3, 0], [3, 4]).edges(), 2);
  // Two rectangles share the edge above the corner: 4 + 4 - 1 = 7 edges.
  assert.deepEqual([chain.faces().length, chain.edges().length], [2, 7]);
  near(chain.area, 14);

  assert.throws(() => pull(5, { taper: 2 }), /^RangeError: extrude: an open curve extrudes into/);
  assert.throws(() => pull(0), /^RangeError: extrude: the amount must not be zero/);
  assert.throws(() => pull(5, { tapr: 2 } as never), TypeError);
  assert.throws(() => extrude('circle' as never, 5), {
    message: 'expected a sketch, face or closed wire, got string',
  });
});

test('profiles revolve: regions to solids, open curves to sheets around z', () => {
  // A torus with radii 5 and 1 has the volume 2 * PI ** 2 * 5 * 1.
  const ring = revolve(Circle(1).translate([5, 0, 0]), new Axis([0, 0, 0], [0, 1, 0]));
  near(ring.volume, 10 * Math.PI ** 2, 1e-5);
  const meridian = Line([2, 0, 0], [2, 0, 5]);
  const wall = revolve(meridian);
  assert.ok(wall instanceof Shell);
  near(wall.area, 20 * Math.PI, 1e-6);
  // The missing 0.005 degrees would cost about 9e-4 of area, far more than the tolerance, so an
  // angle this close to 360 must count as a full turn.
  near(revolve(meridian, null, 359.995).area, 20 * Math.PI, 1e-6);
  nearBox(revolve(meridian, null, -90), [0, -2, 0], [2, 0, 5]);
  // A quarter turn about x takes the top end from z = 5 to y = -5.
  nearBox(revolve(meridian, new Axis([0, 0, 0], [1, 0, 0]), 90), [2, -5, 0], [2, 0, 5]);
  // The quarter arc sweeps out half a sphere: 2 * PI * 9.
  const dome = revolve(CenterArc([0, 0], 3, 0, 90).on(Plane.XZ));
  near(dome.area, 18 * Math.PI, 1e-6);
  assert.equal(dome.faces().one().geomType, 'sphere');
  assert.throws(() => revolve(meridian, null, 0), /the angle must not be zero/);
  assert.throws(
    () => revolve(meridian, [0, 0, 1] as never),
    /^TypeError: revolve: axis must be an/,
  );
  assert.throws(
    () => meridian.rotate('z' as never, 90),
    /^TypeError: rotate: axis must be an Axis/,
  );
});
