/*
 * Checks ray casting on bodies and on meshes, with single rays and with many at once. Exact
 * distances are worked out by hand for simple shapes, while for harder ones the different ways of
 * casting are held against each other. Other cases pin down the reuse of the ray mesh, the box
 * test that spares needless work, and the errors for bad input.
 */
import { expect, test, vi } from 'vitest';
import { Axis, Box, Cylinder, Mesh, Sphere, Torus, Vector, tessellate } from '../index.ts';
import { ext } from '../kernel/module.ts';
import { _raycast, _rayMeetsBox } from './rays.ts';

const down = [0, 0, -1] as const;

test('finds all hits of a ray exactly, the nearest first', () => {
  const part = Box(10, 10, 10).cut(Sphere(3));
  const hits = part.raycast([1, 0, 20], down);
  // At x = 1 the cavity's wall lies at z = ±sqrt(9 - 1), and the box ends at ±5, all measured from
  // z = 20.
  const depth = Math.sqrt(8);
  expect(hits.map(({ distance }) => distance)).toEqual(
    [15, 20 - depth, 20 + depth, 25].map((one) => expect.closeTo(one, 12)),
  );
  expect(hits.map(({ face }) => face!.geomType)).toEqual(['plane', 'sphere', 'sphere', 'plane']);
  expect(hits[1]!.normal.z).toBeLessThan(0); // out of the material, into the cavity
  expect(part.raycast(new Axis([1, 0, 20], down))).toHaveLength(4);
  // The ray runs diagonally through two opposite edges of the box, hitting two faces at each.
  expect(Box(2, 2, 2).raycast([3, 0, 3], [-1, 0, -1])).toHaveLength(4); // two faces at each edge
  expect(part.raycast([1, 0, -20], down)).toEqual([]);
  expect(() => part.raycast([0, 0, 0])).toThrow(
    'raycast takes an origin and a direction, or an axis',
  );
});

test.each([
  ['a ring', () => Torus(4, 1)],
  ['a ring of NURBS', () => Torus(4, 1).toNurbs()],
  ['a drilled block', () => Box(9, 9, 3).cut(Cylinder(2, 9), Sphere(2).translate([4, 4, 1]))],
])(
  'finds the first hits of many rays at once where single rays and meshes have them: %s',
  (_, make) => {
    const part = make();
    // Multiples of these steps, taken modulo 1, scatter points over a cube around the origin
    // without random numbers, so each run casts the same rays.
    const steps = [0.754_877, 0.569_84, 0.430_159];
    const spread = (size: number, shift: number) =>
      Array.from(
        { length: 300 },
        (__, at) => new Vector(steps.map((step) => size * (((at + shift) * step) % 1) - size / 2)),
      );
    const [origins, directions] = [spread(12, 0), spread(1, 0.5)];
    const first = part.raycastMany(origins, directions);
    // Turns a miss into null, as `raycastMany` does, so the lists can be compared entry by entry.
    const alone = origins.map((origin, at) => part.raycast(origin, directions[at]!)[0] ?? null);
    expect(first.map((hit) => hit && hit.distance.toFixed(6))).toEqual(
      alone.map((hit) => hit && hit.distance.toFixed(6)),
    );
    // Makes sure that the comparison above isn't merely one of nulls with nulls.
    expect(first.filter(Boolean).length).toBeGreaterThan(30);
    const byMesh = tessellate(part, 1e-2).raycastMany(origins, directions);
    // A miss counts as distance 0 here, so a ray that hits in one list and misses in the other
    // shows up as a stray unless its hit is within 0.1 of the origin.
    const strays = first.filter(
      (hit, at) => Math.abs((hit?.distance ?? 0) - (byMesh[at]?.distance ?? 0)) > 0.1,
    );
    expect(strays.length).toBeLessThan(4); // those that only just graze a round face
  },
);

test('makes the mesh for rays once for all bodies that share their shape', () => {
  const mesh = vi.spyOn(ext, 'tessellate');
  const ball = Sphere(5);
  // With no origins the cast returns before any mesh is made.
  expect(ball.raycastMany([], down)).toEqual([]);
  expect(mesh).not.toHaveBeenCalled();
  expect(
    ball.raycastMany(
      [
        [0, 0, 9],
        [9, 9, 9],
      ],
      down,
    ),
  ).toEqual([expect.objectContaining({ distance: expect.closeTo(4, 12) }), null]);
  // The renamed body shares its handle with `ball`, and the mesh is stored there, so the count
  // stays at one.
  ball.named('ball').raycastMany([[0, 0, 0]], down);
  expect(mesh).toHaveBeenCalledTimes(1);
  mesh.mockRestore();
});

test('finds the same hits by the meshes of the faces', () => {
  const part = Box(10, 10, 10).cut(Cylinder(3, 20));
  // Calls `_raycast` directly to choose the path: exact hits from the kernel, or places found on
  // face meshes and then moved onto the surface. Both should give 15, 20 - sqrt(8), 20 + sqrt(8)
  // and 25.
  const cast = (byMesh: boolean) =>
    _raycast([...part.faces()], new Vector(20, 1, 0), new Vector(-1, 0, 0), part.bbox(), byMesh);
  expect(cast(true).map(({ distance }) => distance)).toEqual(
    cast(false).map(({ distance }) => expect.closeTo(distance, 9)),
  );
});

test('tells rays that miss a box', () => {
  const box = [
    [0, 0, 0],
    [1, 1, 1],
  ] as const;
  const meets = (origin: Vector, reach: number) =>
    _rayMeetsBox(origin, new Vector(1, 0, 0), reach, box, 1e-9);
  // The box begins 1 away from the origin of the ray, so a reach of 2 gets there and one of 0.5
  // doesn't.
  expect(meets(new Vector(-1, 0.5, 0.5), 2)).toBe(true);
  expect(meets(new Vector(-1, 0.5, 0.5), 0.5)).toBe(false);
  expect(meets(new Vector(-1, 1.1, 0.5), 2)).toBe(false);
  // A ray that starts inside meets the box even with no reach at all.
  expect(meets(new Vector(0.5, 0.5, 0.5), 0)).toBe(true);
});

test('casts rays at meshes, each side that triangles share counting once', () => {
  const square = new Mesh([0, 0, 0, 2, 0, 0, 2, 2, 0, 0, 2, 0], [0, 1, 2, 0, 2, 3]);
  // The point [1, 1] lies on the diagonal that both triangles share, yet only one hit may come
  // back.
  const [hit, ...others] = square.raycast([1, 1, 3], down);
  expect(hit).toMatchObject({ distance: 3, triangle: 0, face: null, normal: { z: 1 } });
  expect(others).toEqual([]);
  expect(square.raycast([1, 1, 0], down)).toHaveLength(1);
  // This ray runs within the plane of the square and so has no single place to meet it.
  expect(square.raycast([-1, 1, 0], [1, 0, 0])).toEqual([]);
  expect(
    square.raycastMany(
      [
        [1, 0.5, 0],
        [5, 5, 5],
      ],
      down,
    ),
  ).toMatchObject([{ distance: 0 }, null]);
  expect(new Mesh([], []).raycastMany([[0, 0, 0]], down)).toEqual([null]);
  // The casts to `never` let wrong types past the compiler, so that the checks at run time are
  // reached.
  const cast = (origins: unknown, directions: unknown) => () =>
    square.raycastMany(origins as never, directions as never);
  const three = [
    [0, 0, 0],
    [1, 1, 1],
    [2, 2, 2],
  ];
  expect(cast(three, [down, down])).toThrow(
    'raycastMany: give one direction for all origins, or one for each (2 for 3)',
  );
  expect(cast([[0, Infinity, 0]], down)).toThrow('raycastMany: the origins must be finite');
  expect(cast(5, down)).toThrow('raycastMany: give the origins as points');
});
