/*
 * Holds the classification of points against depth formulas that are worked out without the
 * kernel. A thousand points test inside and outside for each solid, and single points then test
 * the surface, the tolerance and a cavity.
 */
import { expect, test } from 'vitest';
import { Box, Cylinder, Edge, Face, type Part, Sphere, Torus, Vertex } from '../index.ts';

/** How deep a point lies in the material: negative outside. */
type Depth = (x: number, y: number, z: number) => number;
/**
 * Only the sign is used. At (3, 0, 0) the cylinder gives min(1, 5) = 1, so inside.
 */
const cylinder: Depth = (x, y, z) => Math.min(4 - Math.hypot(x, y), 5 - Math.abs(z));
const ring: Depth = (x, y, z) => 1.5 - Math.hypot(Math.hypot(x, y) - 4, z);
const block: Depth = (x, y, z) => 5 - Math.max(Math.abs(x), Math.abs(y), Math.abs(z));
/**
 * What is cut away enters the minimum with its sign turned: at (3, 3, 3) the cavity gives 0 - 1 =
 * -1, so outside, though the block alone gives 2.
 */
const parts: Record<string, readonly [make: () => Part, depth: Depth]> = {
  'a cylinder': [() => Cylinder(4, 10), cylinder],
  'a ring': [() => Torus(4, 1.5), ring],
  'a ring of NURBS': [() => Torus(4, 1.5).toNurbs(), ring],
  'a block with a bore and a cavity': [
    () => Box(10, 10, 10).cut(Cylinder(2, 10), Sphere(1).translate([3, 3, 3])),
    (x, y, z) =>
      Math.min(block(x, y, z), Math.hypot(x, y) - 2, Math.hypot(x - 3, y - 3, z - 3) - 1),
  ],
};
for (const [name, [make, depth]] of Object.entries(parts)) {
  test(`tells which of 1000 points lie in ${name}`, () => {
    // The coordinates run from -6 to 6, past the block's 5, so that some points fall outside.
    const points = Array.from({ length: 1000 }, (_, at) =>
      // The points are spread evenly, without a pattern that the faces share.
      [0.754_877, 0.569_84, 0.430_159].map((step) => 12 * ((at * step + 0.1) % 1) - 6),
    );
    const expected = points.map((point) =>
      depth(...(point as [number, number, number])) > 0 ? 'inside' : 'outside',
    );
    expect(
      make()
        ._classify(points)
        .map(([place]) => place),
    ).toEqual(expected);
  });
}

test('names what carries a point: a vertex rather than its edges, an edge rather than its faces', () => {
  const box = Box(10, 10, 10);
  const [, vertex] = box.classify([5, 5, 5]);
  expect(vertex).toBeInstanceOf(Vertex);
  const [place, edge] = box.classify([5, 5, 1]);
  expect([place, (edge as Edge).length]).toEqual(['on', 10]);
  expect(edge).toBeInstanceOf(Edge);
  expect(box.classify([5, 1, 1.000_001])[1]).toBeInstanceOf(Face);
  expect(box.classify([5.01, 1, 1])).toEqual(['outside', null]);
  // The point is 0.01 off the face, too far by default but within 0.1.
  expect(box.classify([5.01, 1, 1], 0.1)[0]).toBe('on');
  // The origin lies in the hollow, which holds no material.
  expect(Box(20, 20, 20).cut(box).classify([0, 0, 0])).toEqual(['outside', null]);
});
