/*
 * Checks sketches against values worked out from plane geometry: mirroring and what an extrusion
 * then makes of it, rounded and bevelled corners, and the stiffness of a section. Refusals are
 * checked by their messages.
 */
import { expect, test } from 'vitest';
import { Axis, Circle, Plane, Polygon, Rectangle, type Sketch } from '../index.ts';

/**
 * An L of area 51 before rounding. The hole at (2, 6) breaks its symmetry about the diagonal, so
 * its centre shows where a mirror put it.
 */
const corner = () =>
  Polygon([0, 0], [10, 0], [10, 3], [3, 3], [3, 10], [0, 10], { fillet: 1 }).cut(
    Circle(0.5).translate([2, 6, 0]),
  );

/**
 * `normal` is the side the result must face and `at` is where the hole's centre must land. Only
 * the mirror in the sketch's own plane turns the normal over.
 */
const mirrors: [what: string, make: (sketch: Sketch) => Sketch, normal: number[], at: number[]][] =
  [
    [
      'in a plane that stands on it',
      (s) => s.mirror(new Plane([2, 0, 0], null, [1, 0, 0])),
      [0, 0, 1],
      [2, 6, 0],
    ],
    ['across an axis', (s) => s.mirror(new Axis([0, 0, 0], [0, 1, 0])), [0, 0, 1], [-2, 6, 0]],
    ['in its own plane', (s) => s.mirror(Plane.XY), [0, 0, -1], [2, 6, 0]],
    ['by a negative scale', (s) => s.scale([-1, 1, 1]), [0, 0, 1], [-2, 6, 0]],
  ];
for (const [how, make, normal, at] of mirrors) {
  test(`mirrors a sketch ${how}`, () => {
    const sketch = corner();
    const mirrored = make(sketch);
    expect(mirrored.area).toBeCloseTo(sketch.area, 9);
    expect(mirrored.plane.zDir.distanceTo(normal)).toBeLessThan(1e-12);
    const face = mirrored.faces().one();
    expect(face.normalAt().distanceTo(normal)).toBeLessThan(1e-9);
    // Wire 1 is the hole, and its first edge is an arc around the hole's centre.
    expect(face.wires()[1]!._edges[0]!.arcCenter.distanceTo(at)).toBeLessThan(1e-9);
    const solid = mirrored.extrude(2);
    expect(solid.volume).toBeCloseTo(2 * sketch.area, 8);
    // The extrusion follows the normal, so its top is at z = 2 for a sketch that faces up and at 0
    // for one that faces down.
    expect(solid.bbox().max.z - (normal[2]! > 0 ? 2 : 0)).toBeCloseTo(0, 9);
  });
}

test('refuses an axis off the plane', () => {
  expect(() => corner().mirror(new Axis([0, 0, 1], [1, 0, 0]))).toThrow(
    'mirror: the axis does not lie in the sketch plane (its origin is 1 away from it)',
  );
  expect(() => corner().mirror(new Axis([0, 0, 0], [1, 0, 1]))).toThrow(
    'pass a Plane to mirror in 3D',
  );
});

test('rounds and bevels corners, all or some', () => {
  const sketch = Polygon([0, 0], [10, 0], [10, 3], [3, 3], [3, 10], [0, 10]);
  const quarter = 1 - Math.PI / 4; // what a round of radius 1 takes off a corner, or fills it with
  // Five outer corners lose a quarter each and the inner one gains one, which leaves 51 - 4 *
  // quarter.
  expect(sketch.fillet(1).area).toBeCloseTo(51 - 4 * quarter, 9);
  expect(sketch.chamfer(1, [10, 0]).area).toBeCloseTo(50.5, 9);
  const inner = sketch.vertices().filter((vertex) => vertex.convexity === 'concave');
  expect(inner.map(({ point }) => point.toArray())).toEqual([[3, 3, 0]]);
  expect(sketch.fillet(1, inner).area).toBeCloseTo(51 + quarter, 9);
  expect(() => sketch.fillet(1, [5, 0])).toThrow('fillet: (5, 0) is not a corner of this sketch');
  expect(() => sketch.fillet(1, sketch.edges() as never)).toThrow(
    'as vertices or points, not as an Edge',
  );
  // The side from (10, 0) to (10, 3) is 3 long, but a round of radius 2 at each end takes 2 + 2 =
  // 4.
  expect(() => sketch.fillet(2)).toThrow(
    'fillet: 2 does not fit: it takes 4 of the line from (10, 0) to (10, 3)',
  );
});

test('a section tells how stiff it is', () => {
  // The tilted plane must affect the centroid alone: the moments stay b * h³ / 12 in the section's
  // own axes, with 20 * 10³ = 20000 and 10 * 20³ = 80000.
  const section = Rectangle(20, 10).on(new Plane([3, 4, 5], [1, 2, 0], [1, -0.5, 2]));
  const { area, ixx, iyy, ixy, extent, centroid } = section.sectionProperties();
  expect([area, ixx, iyy]).toEqual([200, 20000 / 12, 80000 / 12].map((v) => expect.closeTo(v, 4)));
  expect(Math.abs(ixy)).toBeLessThan(1e-4);
  expect(extent).toEqual([-10, 10, -5, 5].map((v) => expect.closeTo(v, 6)));
  expect(centroid.distanceTo([3, 4, 5])).toBeLessThan(1e-6);
  const turned = Rectangle(20, 10, { rotation: 30 }).sectionProperties();
  expect(turned.principalMoments[0]).toBeCloseTo(80000 / 12, 4);
  const [strong] = turned.principalAxes;
  // The strong axis is the y axis turned by 30 degrees. An axis may point either way, hence the
  // absolute value.
  expect(Math.abs(strong.dot([-0.5, Math.sqrt(3) / 2, 0]))).toBeCloseTo(1, 9);
});
