/*
 * Checks what faces report about themselves: outward normals, curvature, boundaries, NURBS data,
 * curves of constant parameter, planes and projected curves. Tests build simple solids centred on
 * the origin, pick a face, often the curved one through `wallOf`, and compare it with values
 * worked out by hand. Comparisons through `near` allow for rounding, while plain `toEqual` and
 * `toBe` demand exact numbers.
 */
import { expect, test } from 'vitest';
import {
  Box,
  CenterArc,
  Cone,
  Cylinder,
  type Face,
  Line,
  Plane,
  Rot,
  Sphere,
  Torus,
} from '../index.ts';
import { _normalRange } from './normal-range.ts';
import { Vector } from '../values/vector.ts';

/**
 * Gives the first face that is not flat. For a box there is none and the result is undefined
 * despite the `!`, which the NURBS test relies on for its fallback.
 */
const wallOf = (part: { faces(): Iterable<Face> }) =>
  [...part.faces()].find((face) => !face.isPlanar)!;
const near = (...numbers: number[]) => numbers.map((one) => expect.closeTo(one, 9));

test('points its normals out of the material, whatever the surface', () => {
  const box = Box(10, 20, 30);
  expect(box.faces().facing([0, 0, 1]).one().normalAt().toArray()).toEqual([0, 0, 1]);
  expect(box.faces().facing([0, 0, -1]).one().normalAt().toArray()).toEqual([0, 0, -1]);
  for (const part of [Cylinder(5, 10), Cone(5, 2, 8), Sphere(5), Torus(10, 2), box.scale(-1)]) {
    for (const face of part.moved(Rot(10, 20, 30)).faces()) {
      // The start has to lie on the face itself; `center()` may be off a curved face or in a hole.
      const inside = face.interiorPoint();
      const normal = face.normalAt(inside);
      const outside = inside.add(normal.mul(0.1));
      // A step of 0.1 along the normal must end 0.1 away from the body; a normal turned inwards
      // would lead into the material instead.
      expect(face._owner.distanceTo(outside)).toBeCloseTo(0.1, 9);
      expect(face.distanceTo(inside)).toBeLessThan(1e-9);
    }
  }
  // Beyond the face's edge its surface goes on.
  expect(wallOf(Cylinder(5, 10)).normalAt([9, 0, 50]).toArray()).toEqual(near(1, 0, 0));
});

test('bends away from its normal on the outside of a ball', () => {
  const ball = wallOf(Sphere(2)).curvatureAt();
  expect([ball.k1, ball.k2]).toEqual(near(0.5, 0.5));
  const wall = wallOf(Cylinder(5, 10)).curvatureAt([5, 0, 1]);
  // Around the wall the curvature is 1/5 = 0.2, and along the axis it is 0. The direction `dir2`
  // may run up or down, hence the absolute value below.
  expect([wall.k1, wall.k2]).toEqual(near(0.2, 0));
  expect(Math.abs(wall.dir2.z)).toBeCloseTo(1, 12);
  expect(wall.dir1.cross(wall.dir2).dot(wall.normal)).toBeCloseTo(1, 12);
});

test('lists its edges once, and the seam only when asked', () => {
  const wall = wallOf(Cylinder(5, 10));
  // The two rims count by default. The seam occurs twice in the wall's single loop, which is how
  // `edges` recognises it and leaves it out.
  expect(wall.edges()).toHaveLength(2);
  expect(wall.edges({ seams: true })).toHaveLength(3);
  expect(wall.neighbors()).toHaveLength(2);
  expect(wall.wires()).toHaveLength(1);
  const top = Box(2, 3, 4).faces().top().one();
  expect(top.outerWire().length).toBe(10);
  expect(top.outerWire().plane().zDir.isParallel([0, 0, 1])).toBe(true);
});

test('gives its surface as an exact NURBS surface', () => {
  for (const part of [Box(1, 2, 3), Cylinder(5, 10), Cone(5, 2, 8), Sphere(5), Torus(10, 2)]) {
    const face = wallOf(part) ?? part.faces()[0]!;
    const { degrees, knots, points, weights } = face.nurbs();
    // A knot vector holds degree + 1 more entries than there are control points, with rows running
    // along u and the entries of a row along v.
    expect(points).toHaveLength(knots[0].length - degrees[0] - 1);
    expect(points[0]).toHaveLength(knots[1].length - degrees[1] - 1);
    // The first control point lies on the surface itself.
    expect(face.distanceTo(points[0]![0]!)).toBeLessThan(1e-9);
    expect(weights === null).toBe(face.geomType === 'plane');
  }
});

test('has curves of constant parameter, clipped to it', () => {
  const wall = wallOf(Cylinder(5, 10));
  expect(wall.iso({ u: 0.25 }).one().length).toBeCloseTo(10, 9);
  const ring = wall.iso({ v: 0.25 }).one();
  // Here v runs up the height from -5 to 5, so a quarter of it is -5 + 10 * 0.25 = -2.5.
  expect([ring.geomType, ring.arcCenter.z]).toEqual(['circle', expect.closeTo(-2.5, 9)]);
  expect(wall.iso({ v: 1 }).one().length).toBeCloseTo(10 * Math.PI, 6);
  expect(() => wall.iso({ u: 1.5 })).toThrow(
    "iso: u is a fraction of the face's range, from 0 to 1 (got 1.5)",
  );
  // Zero counts as given, because only null means left out.
  expect(() => wall.iso({ u: 0, v: 0 })).toThrow('iso: give u or v (exactly one of u and v)');
});

test('has a plane when it is flat', () => {
  const top = Box(2, 3, 4).on(Plane.XZ).faces().facing([0, -1, 0]).one();
  // The box is 4 high and centred on the XZ plane, whose normal is -y, so this face lies at y =
  // -2.
  expect(top.plane.origin.toArray()).toEqual(near(0, -2, 0));
  expect(top.plane.zDir.toArray()).toEqual(near(0, -1, 0));
  expect(() => wallOf(Sphere(1)).plane).toThrow('a sphere face has no plane');
});

test('knows how far its normals turn from a direction', () => {
  const up = new Vector(0, 0, 1);
  expect(_normalRange(wallOf(Sphere(5)), up)).toEqual(near(-1, 1));
  const slope = Math.sin(Math.atan2(3, 8)); // of a cone that narrows by 3 over 8
  const range = _normalRange(wallOf(Cone(5, 2, 8)), up);
  // A cone's normals lean upwards by the same amount all round, here 3/√73 ≈ 0.351, so both ends
  // of the range agree.
  expect(range).toEqual(near(slope, slope));
});

test('takes curves that are laid onto it along its normals', () => {
  const top = Box(10, 10, 10).faces().top().one();
  const line = Line([-9, 0, 7], [9, 0, 9]);
  const shadow = top.project(line).one();
  // The line spans x from -9 to 9, but the face ends at -5 and 5, leaving 10.
  expect([shadow.geomType, shadow.length]).toEqual(['line', expect.closeTo(10, 6)]);
  // A radius of 5.5 lies between the half side 5 and the corner distance of about 7.07, so the
  // circle leaves the face across each side.
  const ring = top.project(CenterArc([0, 0], 5.5, 0, 360));
  expect(ring.map(({ geomType }) => geomType)).toEqual(Array(4).fill('circle')); // in the corners

  const wall = wallOf(Cylinder(5, 10));
  const around = wall.project(CenterArc([0, 0], 8, 0, 360)).one(); // over the seam
  expect(around.length).toBeCloseTo(10 * Math.PI, 6);
  const across = wall.project(Line([6, -3, -3], [6, 3, 3])).one();
  for (const t of [0, 0.3, 1]) expect(wall.distanceTo(across.pointAt(t))).toBeLessThan(1e-7);
  // The line starts at z = 6, above the wall's upper end at 5, so nothing lands on the face.
  expect(wall.project(Line([6, 0, 6], [6, 1, 9]))).toHaveLength(0);
});

test('flat faces of a mirrored part look outwards', () => {
  const part = Box(1, 2, 3).mirror(Plane.XZ);
  for (const face of part.faces()) {
    // For a box centred on the origin this product is half a side: 0.5, 1 or 1.5. An inward normal
    // would make it negative.
    expect(face.normalAt().dot(face.center())).toBeGreaterThan(0.4);
  }
});
