/*
 * Checks outlines, silhouettes and intersection curves of small bodies whose results can be worked
 * out by hand. Many checks boil a list of edges down to a count and a total length for each kind
 * of curve, so that the order of the edges and the way they run don't matter. Where a silhouette
 * has no such simple form, its points are measured against the surface instead.
 */
import { expect, test, vi } from 'vitest';
import {
  Box,
  Cone,
  Cylinder,
  type Edge,
  GridLocations,
  type Part,
  Plane,
  Rectangle,
  Sphere,
  Torus,
  type Vector,
  X,
} from '../index.ts';
import { ext } from '../kernel/module.ts';

const cube = () => Box(10, 10, 10);
const bored = () => cube().cut(Cylinder(2, 10));
const rounded = () => cube().fillet(cube().edges(), 2);
/**
 * Its normal runs along a diagonal of the cube, so the twelve edges are all equally slanted to the
 * view and three of them lie behind.
 */
const corner = new Plane([0, 0, 0], null, [1, 1, 1]);

/** How many there are of each kind, and how long they are together. */
function summaryOf(
  edges: Iterable<Edge>,
): Record<string, readonly [count: number, length: number]> {
  const kinds = Map.groupBy(edges, (edge) => edge.geomType);
  return Object.fromEntries(
    [...kinds].map(([kind, members]) => [
      kind,
      [members.length, Number(members.reduce((sum, { length }) => sum + length, 0).toFixed(4))],
    ]),
  );
}
/**
 * Rounded to four decimals like the sums in `summaryOf`, since `toEqual` compares the numbers
 * exactly.
 */
const turn = (radius: number) => Number((2 * Math.PI * radius).toFixed(4));

/**
 * Seen from the corner, each edge of 10 shrinks to 10 · √(2/3) ≈ 8.165. The ring shows radii 13
 * and 7, together as long as a turn of 20. Across its axis the hole adds two walls of 10 to the
 * square's 40, while its rims fall on the sides and are dropped. Rounding by 2 leaves four sides
 * of 6 and four quarter arcs, which make one turn of 2.
 */
const outlines: readonly (readonly [
  what: string,
  part: () => Part,
  plane: Plane,
  lines: ReturnType<typeof summaryOf>,
])[] = [
  ['a box from above', cube, Plane.XY, { line: [4, 40] }],
  [
    'a box from a corner',
    cube,
    corner,
    { line: [12, Number((120 * Math.sqrt(2 / 3)).toFixed(4))] },
  ],
  ['a hole along its axis', bored, Plane.XY, { line: [4, 40], circle: [1, turn(2)] }],
  ['a hole across its axis', bored, Plane.XZ, { line: [6, 60] }],
  ['a ball', () => Sphere(5), corner, { circle: [1, turn(5)] }],
  ['a ring along its axis', () => Torus(10, 3), Plane.XY, { circle: [2, turn(20)] }],
  ['rounded edges', rounded, Plane.XY, { line: [4, 24], circle: [4, turn(2)] }],
];
for (const [what, part, plane, lines] of outlines) {
  test(`draws ${what}`, () => {
    const edges = part().outline(plane);
    expect(summaryOf(edges)).toEqual(lines);
    for (const edge of edges) {
      for (const at of [0, 0.3, 1]) expect(plane.distanceTo(edge.pointAt(at))).toBeCloseTo(0, 9);
    }
  });
}

test('tells hidden lines from visible ones, and smooth joints only when asked', () => {
  const [visible, hidden] = bored().outline(Plane.XZ, { hidden: true });
  expect(summaryOf(visible)).toEqual({ line: [4, 40] });
  expect(hidden).toHaveLength(2); // the far rims lie behind the near ones, and aren't drawn again
  const [near, far] = cube().outline(corner, { hidden: true });
  expect([near.length, far.length]).toEqual([9, 3]);
  expect(rounded().outline(Plane.XY, { tangentEdges: true }).length).toBeGreaterThan(8);
  expect(() => cube().outline(Plane.XY, { hiden: true } as object)).toThrow('hidden');
});

/** How far a silhouette's edges are from where the surface is seen edge-on. */
function errorOf(part: Part, edges: Iterable<Edge>, direction: Vector): number {
  const face = part.faces()[0]!;
  const points = [...edges].flatMap((edge) =>
    [0, 0.1, 0.35, 0.5, 0.8].map((at) => edge.pointAt(at)),
  );
  // On a true silhouette the normal is square to the view and the point lies on the face, so both
  // terms are 0; the sum grows if either fails.
  return Math.max(
    ...points.map(
      (point) => Math.abs(face.normalAt(point).dot(direction)) + face.distanceTo(point),
    ),
  );
}

test('finds silhouettes, exactly where they are circles', () => {
  expect(summaryOf(cube().silhouette())).toEqual({ line: [4, 40] });
  expect(
    cube()
      .silhouette()
      .every((edge) => edge.center().z === 5),
  ).toBe(true);
  expect(summaryOf(Sphere(5).silhouette([1, 2, 3]))).toEqual({ circle: [1, turn(5)] });
  expect(summaryOf(Torus(10, 3).silhouette())).toEqual({ circle: [2, turn(20)] });
  const walls = { line: [2, 20], circle: [2, turn(3)] };
  expect(summaryOf(Cylinder(3, 10).silhouette([1, 0, 1]))).toEqual(walls);
  expect(Cone(5, 2, 10).silhouette(X)).toHaveLength(4);
  expect(Rectangle(5, 5).silhouette()).toHaveLength(0); // a sheet's free edges aren't any
  const ring = Torus(10, 3);
  const direction = corner.zDir;
  expect(errorOf(ring, ring.silhouette(direction), direction)).toBeLessThan(1e-5);
});

test('finds where surfaces meet, without the kernel where they lie apart', () => {
  const wall = Cylinder(3, 30)
    .faces()
    .filter((face) => !face.isPlanar)
    .one();
  expect(summaryOf(cube().intersectionCurves(wall))).toEqual({ circle: [2, turn(6)] });
  expect(summaryOf(cube().intersectionCurves(Plane.XY))).toEqual({ line: [4, 40] });
  expect(cube().intersectionCurves(Sphere(1))).toHaveLength(0);
  // The spy is set after the calls that do need the kernel. The plane at height 20 misses the
  // cube, whose half diagonal is about 8.7, and the moved cube begins at x = 15 while this one
  // ends at 5.
  const run = vi.spyOn(ext, 'intersect_breps');
  expect(cube().intersectionCurves(Plane.XY.offset(20))).toHaveLength(0);
  expect(cube().intersectionCurves(cube().translate([20, 0, 0]))).toHaveLength(0);
  expect(run).not.toHaveBeenCalled();
  expect(() => cube().intersectionCurves(5 as never)).toThrow(
    'intersectionCurves takes a body (Part, Shell, Sketch), a face or a plane, not a number',
  );
});

test('leaves nothing of a view behind in the kernel', () => {
  const plate = Box(50, 50, 5).cut(GridLocations(10, 10, 4, 4).mul(Cylinder(2, 5)));
  const first = summaryOf(plate.outline());
  cube().outline();
  expect(summaryOf(plate.outline())).toEqual(first);
  // Both rims of a hole coincide from above, so 16 holes give 16 circles, and 16 turns of radius 2
  // are as long as one of 32.
  expect(first).toEqual({ line: [4, 200], circle: [16, turn(32)] });
});
