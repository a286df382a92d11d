/*
 * Mirrors one lopsided sketch in four ways, compares area, normal, hole position and extruded
 * solid with expected values, then checks that axes off the sketch plane are refused.
 */
import { expect, test } from 'vitest';
import { Axis, Circle, Plane, Polygon, type Sketch } from '../index.ts';

/**
 * The L alone is symmetric about the line x = y; the hole at (2, 6) breaks that, so its centre
 * shows where a mirror put it.
 */
const corner = () =>
  Polygon([0, 0], [10, 0], [10, 3], [3, 3], [3, 10], [0, 10], { fillet: 1 }).cut(
    Circle(0.5).translate([2, 6, 0]),
  );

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
    expect(face.wires()[1]!._edges[0]!.arcCenter.distanceTo(at)).toBeLessThan(1e-9);
    const solid = mirrored.extrude(2);
    expect(solid.volume).toBeCloseTo(2 * sketch.area, 8);
    // Extrusion follows the normal: facing up, the solid tops out at z = 2; facing down, it hangs
    // below z = 0.
    expect(solid.bbox().max.z - (normal[2]! > 0 ? 2 : 0)).toBeCloseTo(0, 9);
  });
}

test('refuses an axis off the plane', () => {
  // This axis runs parallel to the plane but 1 above it; the next one starts in the plane and
  // tilts out.
  expect(() => corner().mirror(new Axis([0, 0, 1], [1, 0, 0]))).toThrow(
    'mirror: the axis does not lie in the sketch plane (its origin is 1 away from it)',
  );
  expect(() => corner().mirror(new Axis([0, 0, 0], [1, 0, 1]))).toThrow(
    'pass a Plane to mirror in 3D',
  );
});
