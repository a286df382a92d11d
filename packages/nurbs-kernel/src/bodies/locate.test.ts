/*
 * Checks nearest points, places on faces and meetings of curves with faces against figures found
 * in another way: vertices of a fine mesh, points on the rims of faces, and meetings worked out by
 * hand. The bodies are built once while the module loads and shared by the tests, which must
 * therefore not change them. Most are turned and shifted, so that a mistake in handling placements
 * shows up.
 */
import { expect, test } from 'vitest';
import type { KernelCalls } from '../contract.ts';
import type { BrepId, Point } from '../records.ts';
import { createKernelModule } from '../index.ts';
import { distance } from '../vectors.ts';

const kernel = (await createKernelModule()) as unknown as KernelCalls & {
  tessellate(brep: BrepId, height: number, curve: number, surface: number, edge: number): number;
};
const { create_box, create_cylinder, create_cone, create_sphere, create_torus } = kernel;

/** Random numbers from 0 to 1, the same at every run. */
function createRandom() {
  let state = 1;
  // The product stays below 2 ** 53, so it is exact. The state never becomes 0, because the
  // modulus is prime and the state starts at 1.
  return () => (state = (state * 16807) % 2147483647) / 2147483647;
}

/**
 * Turns the body about the z axis by 0.7 radians, then shifts it. The stretch scales x after the
 * turn, so it runs at a slant to the body's own axes, and the shift isn't stretched.
 */
const turned = (brep: BrepId, stretch = 1) => {
  const [cos, sin] = [Math.cos(0.7), Math.sin(0.7)];
  const shifted = [1, 2, 3, 1];
  kernel.transform_brep(brep, [
    cos * stretch,
    sin,
    0,
    0,
    -sin * stretch,
    cos,
    0,
    0,
    0,
    0,
    1,
    0,
    ...shifted,
  ]);
  return brep;
};

const bodies: [what: string, brep: BrepId][] = [
  ['a box', turned(create_box([-4, -3, -2], 8, 6, 4))],
  ['a cylinder', turned(create_cylinder([0, 0, -3], 4, 6))],
  ['a sector of a cylinder', turned(kernel.create_partial_cylinder([0, 0, -3], 5, 6, 0, 100))],
  ['a cone', turned(create_cone([0, 0, -3], 5, 0, 6))],
  ['a ball', turned(create_sphere([0, 0, 0], 5))],
  ['a sector of a ball', turned(kernel.create_partial_sphere([0, 0, 0], 5, 0, 200))],
  ['a ring', turned(create_torus([0, 0, 0], 5, 2))],
  ['a stretched cylinder, of NURBS', turned(create_cylinder([0, 0, -3], 4, 6), 1.5)],
];

for (const [what, brep] of bodies) {
  test(`finds the nearest points of ${what}`, () => {
    const longest = 0.7;
    const { points } = kernel.poly_arrays(kernel.tessellate(brep, 0.01, 15, 15, longest), false);
    const vertices = Array.from({ length: points.length / 3 }, (_, at): Point => [
      points[at * 3]!,
      points[at * 3 + 1]!,
      points[at * 3 + 2]!,
    ]);
    const random = createRandom();
    for (let n = 0; n < 100; n += 1) {
      // Targets fall inside the bodies as well as around them. For those inside, the distance to
      // the surface is expected, not 0.
      const target: Point = [random() * 24 - 12, random() * 24 - 12, random() * 24 - 12];
      const found = kernel.nearest_point(brep, target);
      const nearest = Math.min(...vertices.map((vertex) => distance(vertex, target)));
      // Mesh vertices lie on the surface, so the true nearest point can't be farther away than the
      // best of them.
      expect(found.distance).toBeLessThanOrEqual(nearest + 1e-9);
      // With mesh edges no longer than this, a vertex lies within that length of any surface
      // point, which limits how much nearer the result may be.
      expect(found.distance).toBeGreaterThanOrEqual(nearest - longest);
      expect(distance(found.point, target)).toBeCloseTo(found.distance, 12);
      expect(kernel.nearest_point(brep, found.point).distance).toBeLessThan(1e-9);
    }
  });

  test(`knows places on and off the faces of ${what}`, () => {
    for (const face of kernel.brep_faces(brep)) {
      const inside = kernel.face_interior_point(face);
      const [on, [u, v]] = kernel.face_closest_point(face, inside);
      expect(distance(on, inside)).toBeLessThan(1e-9);
      expect(kernel.face_classify_uv(face, u, v)).toBe('inside');
      const [[low], [high]] = kernel.face_uv_domain(face);
      // On a face that goes all the way round, high + 0.1 is the same place as low + 0.1 and not
      // outside. The sector of 100 degrees spans only about 1.75, so it is tested.
      const isRound = high - low > 2 * Math.PI - 1e-9;
      if (!isRound) expect(kernel.face_classify_uv(face, high + 0.1, v)).toBe('outside');
      for (const edge of kernel.face_edges(face)) {
        const [from, to] = kernel.edge_parameter_range(edge);
        const rim = kernel.curve_evaluate(kernel.edge_curve(edge), (from + to) / 2);
        const [, place, gap] = kernel.face_closest_point(face, rim);
        expect(gap).toBeLessThan(1e-9);
        // A seam is an edge of the face too but has the face on both sides, so the answer needn't
        // be 'boundary'.
        expect(kernel.face_classify_uv(face, ...place)).not.toBe('outside');
      }
    }
  });
}

const box = create_box([-5, -5, -5], 10, 10, 10);
const ball = create_sphere([0, 0, 0], 5);
const stretched = create_cylinder([0, 0, -3], 4, 6);
// The radius of 4 becomes 6 along x, where the line in the last case ends.
kernel.transform_brep(stretched, [1.5, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]);
const line = (from: Point, to: Point) => kernel.create_line_segment(from, to);
/**
 * Where a curve runs along a face, both ends of the run are listed. The near touch follows from
 * the ball's radius: the square root of 25 - 4.9999 ** 2 is about 0.0316226. The circle on the
 * ball starts and ends at the same point, so one place is enough.
 */
const meetings: [what: string, curve: number, brep: BrepId, places: Point[]][] = [
  [
    'passes through',
    line([-9, 1, 2], [9, 1, 2]),
    box,
    [
      [-5, 1, 2],
      [5, 1, 2],
    ],
  ],
  [
    'passes through two corners',
    line([-9, -9, -9], [9, 9, 9]),
    box,
    [
      [-5, -5, -5],
      [5, 5, 5],
    ],
  ],
  ['touches an edge', line([-10, 0, 0], [0, 10, 0]), box, [[-5, 5, 0]]],
  ['ends on a face', line([-9, 0, 0], [-5, 0, 0]), box, [[-5, 0, 0]]],
  [
    'runs along a face',
    line([-9, 0, 5], [9, 0, 5]),
    box,
    [
      [-5, 0, 5],
      [5, 0, 5],
    ],
  ],
  ['misses', line([-9, 0, 5.1], [9, 0, 5.1]), box, []],
  ['touches a ball', line([-9, 0, 5], [9, 0, 5]), ball, [[0, 0, 5]]],
  [
    'almost touches a ball',
    line([-9, 0, 4.9999], [9, 0, 4.9999]),
    ball,
    [
      [-0.0316226, 0, 4.9999],
      [0.0316226, 0, 4.9999],
    ],
  ],
  ['lies on a ball', kernel.create_circle([0, 0, 0], 5), ball, [[5, 0, 0]]],
  ['ends on a free-form face', line([9, 0, 0], [6, 0, 0]), stretched, [[6, 0, 0]]],
];
for (const [what, curve, brep, places] of meetings) {
  test(`finds where a curve ${what}`, () => {
    const [from, to] = kernel.curve_parameter_range(curve);
    const found = kernel
      .intersect_curve_faces(curve, from, to, kernel.brep_faces(brep), 1e-6)
      .flatMap(({ t, end = t }) => [t, end])
      .map((t) => kernel.curve_evaluate(curve, t));
    // The first loop rejects meetings that aren't listed, the second finds listed ones that are
    // lacking. The minimum of an empty list is Infinity, so a hit for the curve that misses fails,
    // as does finding nothing where something is listed.
    for (const point of found) {
      expect(Math.min(...places.map((place) => distance(place, point)))).toBeLessThan(3e-6);
    }
    for (const place of places) {
      expect(Math.min(...found.map((point) => distance(place, point)))).toBeLessThan(3e-6);
    }
  });
}
