/*
 * Checks meshes by what must hold for any sound one, not against stored triangles: each edge has
 * two triangles, the volume comes close to the solid's own, and corners lie on the faces that the
 * mesh names, with their normals. `meshOf` turns the kernel's flat arrays into a `Mesh`, which the
 * other helpers measure. The solids are built once while the module loads and are shared by the
 * tests, which therefore change only bodies that they made themselves.
 */
import { expect, test } from 'vitest';
import type { KernelCalls, RawCalls } from '../contract.ts';
import type { SurfaceData } from '../bodies/record.ts';
import { createKernelModule } from '../index.ts';

const kernel = (await createKernelModule()) as unknown as Omit<KernelCalls, 'tessellate'> &
  Pick<RawCalls, 'tessellate'>;

interface Mesh {
  readonly points: Float64Array;
  readonly triangles: readonly (readonly [number, number, number])[];
  /**
   * Three numbers for each corner of each triangle, so nine for a triangle, unlike `points`, which
   * neighbours share.
   */
  readonly normals: Float32Array;
  /**
   * For each triangle the place of its face in the list from `brep_faces`.
   */
  readonly faces: Int32Array;
}

/**
 * Reads all arrays before the poly is deleted, since its handle is of no use afterwards.
 */
function meshOf(brep: number, chordHeight = 0.01, maxEdge = 0): Mesh {
  const poly = kernel.tessellate(brep, chordHeight, 15, 15, maxEdge);
  const { points, faces, normals } = kernel.poly_arrays(poly, true, brep);
  const mesh = {
    points,
    triangles: Array.from({ length: faces.length / 4 }, (_, at) => {
      const [count, a, b, c] = faces.subarray(4 * at, 4 * at + 4);
      expect(count).toBe(3);
      return [a!, b!, c!] as const;
    }),
    normals: normals!,
    faces: kernel.poly_face_indices(poly, brep),
  };
  kernel.delete_polybrep(poly);
  return mesh;
}

const pointAt = ({ points }: Mesh, at: number) =>
  [points[3 * at]!, points[3 * at + 1]!, points[3 * at + 2]!] as const;

/**
 * Counts edges that don't belong to exactly two triangles. Neighbours must share the numbers of
 * their points: two points in one place under different numbers would leave the edge open.
 */
function openEdges({ triangles }: Mesh): number {
  const uses = new Map<string, number>();
  for (const [a, b, c] of triangles) {
    for (const [from, to] of [
      [a, b],
      [b, c],
      [c, a],
    ] as const) {
      // The smaller number comes first, so that 3 to 7 and 7 to 3 count as one edge.
      const key = from < to ? `${from} ${to}` : `${to} ${from}`;
      uses.set(key, (uses.get(key) ?? 0) + 1);
    }
  }
  return [...uses.values()].filter((count) => count !== 2).length;
}

/**
 * Adds up signed tetrahedra between the origin and each triangle. What lies outside the solid
 * cancels out, but only in a closed mesh. Triangles that face outward give a positive sum.
 */
function volumeOf(mesh: Mesh): number {
  return mesh.triangles.reduce((sum, corners) => {
    const [a, b, c] = [
      pointAt(mesh, corners[0]),
      pointAt(mesh, corners[1]),
      pointAt(mesh, corners[2]),
    ];
    const across = [
      b[1] * c[2] - b[2] * c[1],
      b[2] * c[0] - b[0] * c[2],
      b[0] * c[1] - b[1] * c[0],
    ];
    return sum + (a[0] * across[0]! + a[1] * across[1]! + a[2] * across[2]!) / 6;
  }, 0);
}

type Ring = readonly [radius: number, height: number];

const upright = { origin: [0, 0, 0], z: [0, 0, 1], x: [1, 0, 0] } as const;

/** A round solid between two flat ends, as a file of another program tells it: without a seam. */
function barrel(side: SurfaceData, isNatural: boolean, rings: readonly [Ring, Ring]): number {
  const ends = rings.map(([, height]) => ({ ...upright, origin: [0, 0, height] as const }));
  const loop = (edge: number, forward: boolean) =>
    ({ edges: [[edge, forward]], outer: true }) as const;
  // Each circle is a closed edge that begins and ends at its one vertex. The side and a flat end
  // use it in opposite directions, as neighbours in a closed shell do.
  return kernel.build_brep({
    vertices: rings.map(([radius, height]) => [radius, 0, height]),
    curves: rings.map(([radius], at) => ({ kind: 'circle', ...ends[at]!, radius })),
    edges: [0, 1].map((at) => ({ curve: at, v0: at, v1: at, same_sense: true })),
    surfaces: [side, ...ends.map((place) => ({ kind: 'plane', ...place }) as const)],
    faces: [
      { surface: 0, same_sense: isNatural, loops: [loop(0, true), loop(1, false)], name: '' },
      { surface: 1, same_sense: false, loops: [loop(0, false)], name: '' },
      { surface: 2, same_sense: true, loops: [loop(1, true)], name: '' },
    ],
    shells: [{ faces: [0, 1, 2], reversed: false }],
  });
}

// Some programs measure cones from beyond their tip, and take the inner skin of a torus for a bulge.
const behindTip = barrel(
  { kind: 'cone', ...upright, origin: [0, 0, 10], radius: 5, semi_angle: Math.PI / 4 },
  true,
  [
    [5, 0],
    [2, 3],
  ],
);
/**
 * At height ±3 the tube reaches √(25 − 9) = 4 inward from 3, to −1, which is a radius of 1 on the
 * other side of the axis. Halfway up it is 3 − 5 = −2, so the barrel is widest there.
 */
const bulging = barrel({ kind: 'torus', ...upright, major: 3, minor: 5 }, false, [
  [1, -3],
  [1, 3],
]);

/**
 * In `behindTip` the radius is 5 at height 10 and falls by 1 for each unit downward: −2 at height
 * 3 and −5 at 0, hence rings of 2 and 5.
 */
const solids: readonly (readonly [name: string, brep: number])[] = [
  ['box', kernel.create_box([0.1, 0, 0], 10.1, 5, 3)],
  ['cylinder', kernel.create_cylinder([1, 2, 3], 5, 10)],
  ['cone', kernel.create_cone([0, 0, 0], 5, 0, 10)],
  ['ball', kernel.create_sphere([1, 2, 3], 5)],
  ['ring', kernel.create_torus([0, 0, 0], 5, 1)],
  ['cone from beyond its tip', behindTip],
  ['barrel of a torus', bulging],
];

for (const [name, brep] of solids) {
  test(`the mesh of a ${name} is closed, lies on its faces and knows them`, () => {
    const mesh = meshOf(brep);
    expect(openEdges(mesh)).toBe(0);
    const { volume } = kernel.brep_measure(brep, 1e-8);
    // A mesh turned inside out fails here as well, as its volume is negative.
    expect(volumeOf(mesh) / volume).toBeGreaterThan(0.97);
    expect(volumeOf(mesh) / volume).toBeLessThan(1 + 1e-12);
    const faces = kernel.brep_faces(brep);
    for (const [triangle, corners] of mesh.triangles.entries()) {
      const face = faces[mesh.faces[triangle]!]!;
      // One corner is tested for each triangle, in turn the first, second and third. Triangle 4 is
      // asked for corner 1, whose normal begins at 9 · 4 + 3 · 1 = 39.
      const [point, [u, v], distance] = kernel.face_closest_point(
        face,
        pointAt(mesh, corners[triangle % 3]!),
      );
      expect(distance).toBeLessThan(1e-12);
      const normal = kernel.face_outward_normal_at_uv(face, u, v);
      const start = 9 * triangle + 3 * (triangle % 3);
      // At the tip each triangle has the slope of its own side.
      const isTip = name === 'cone' && point[2] > 9.99;
      // Round the tip, normals differ sideways but share their z, 5 / √125 ≈ 0.447, so only that
      // is compared there.
      for (const axis of isTip ? ([2] as const) : ([0, 1, 2] as const)) {
        expect(mesh.normals[start + axis]).toBeCloseTo(normal[axis], isTip ? 2 : 4);
      }
    }
  });

  test(`no edge in the mesh of a ${name} is longer than asked for`, () => {
    const mesh = meshOf(brep, 0.1, 1.5);
    expect(openEdges(mesh)).toBe(0);
    for (const [a, b] of mesh.triangles) {
      const [from, to] = [pointAt(mesh, a), pointAt(mesh, b)];
      const length = Math.hypot(...from.map((part, axis) => part - to[axis]!));
      expect(length).toBeLessThanOrEqual(1.5);
    }
    // Shorter edges must come from dividing the same flat triangles: the volume has to stay as it
    // is without the limit.
    expect(volumeOf(mesh)).toBeCloseTo(volumeOf(meshOf(brep, 0.1)), 9);
  });
}

test('a bump on a flat face is in its mesh, however fine that is', () => {
  const plate = kernel.create_box([-30, -15, 0], 60, 30, 20);
  const top = kernel.brep_faces(plate).at(-1)!;
  const corners = Array.from({ length: 32 }, (_, at) => (at * Math.PI) / 16).flatMap((angle) => [
    8 * Math.cos(angle),
    8 * Math.sin(angle),
    20,
  ]);
  const bumped = kernel.warp_face(plate, top, corners, [0, 0, 2], 1);
  // The plate alone holds 60 · 30 · 20 = 36,000, so the rest is the bump.
  const rise = kernel.brep_measure(bumped, 1e-6).volume - 36_000;
  expect(rise).toBeGreaterThan(50);
  for (const chordHeight of [0.2, 0.05, 0.01]) {
    const mesh = meshOf(bumped, chordHeight);
    expect(openEdges(mesh)).toBe(0);
    // Measured against the bump alone. Against the whole solid, a lost bump of 50 would change the
    // ratio by only 0.14 %.
    expect(Math.abs((volumeOf(mesh) - 36_000) / rise - 1)).toBeLessThan(0.15);
  }
});

test('copies have meshes of their own, at their places', () => {
  const box = kernel.create_box([0, 0, 0], 1, 2, 3);
  const copy = kernel.copy_brep(box);
  // The matrix is given column by column, so its last four numbers move the copy by 10 along x.
  kernel.transform_brep(copy, [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 10, 0, 0, 1]);
  const moved = meshOf(copy);
  // Overwrites the returned points on purpose: the next mesh must not be built on the same array.
  moved.points.fill(0);
  const again = meshOf(copy);
  expect(Math.min(...again.points.filter((_, at) => at % 3 === 0))).toBe(10);
  expect(Math.min(...meshOf(box).points)).toBe(0);
});

test('a mesh needs tolerances above 0', () => {
  // NaN is neither above nor below 0, so a check for `<= 0` alone would let it pass.
  for (const [height, angle] of [
    [0, 15],
    [0.1, -1],
    [NaN, 15],
  ] as const) {
    expect(() => kernel.tessellate(solids[0]![1], height, angle, angle, 0)).toThrow(
      'SM_ERR_INVALID_INPUT',
    );
  }
});
