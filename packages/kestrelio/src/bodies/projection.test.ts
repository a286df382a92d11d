/*
 * Exercises `project` on bodies and on a single face, comparing lengths, centres and curve types
 * of the resulting edges with values worked out by hand. The cases run from a straight line over a
 * cube to circles across seams, narrow obstacles, wires and curves that stand upright to the face
 * they land on.
 */
import { expect, test } from 'vitest';
import { Box, CenterArc, Cylinder, Line, Plane, Polyline, Sphere, X } from '../index.ts';

const cube = () => Box(10, 10, 10);
const lengthOf = (edges: Iterable<{ readonly length: number }>) =>
  [...edges].reduce((sum, { length }) => sum + length, 0);

test('moves a curve onto the front and the back of a body, or to the front alone', () => {
  const above = Line([-3, 0, 20], [8, 0, 20]);
  const both = cube().project(above);
  // The line runs from x = -3 to 8 but the cube ends at x = 5, so 8 lands on the top, 8 on the
  // bottom and 10 on the wall at x = 5.
  const heights = both.map((edge) => Math.round(edge.center().z)).toSorted((a, b) => a - b);
  expect(heights).toEqual([-5, 0, 5]); // also down the wall between them
  expect(lengthOf(both)).toBeCloseTo(8 + 10 + 8);
  const front = cube().project(above, [0, 0, -1], { nearest: true });
  expect(front.map((edge) => [edge.center().z, edge.length])).toEqual([[5, 8]]);
  expect(cube().project(above, [0, 0, 1])).toHaveLength(0);
  expect(cube().project(Line([0, 0, 20], [0, 0, 30]))).toHaveLength(0); // it reaches one point alone
  expect(() => cube().project(above, X, { nearst: true } as object)).toThrow('nearest');
});

test('keeps circles exact, and whole across the seam of a round face', () => {
  const ring = CenterArc([0, 0], 3, 0, 360, Plane.XY.offset(20));
  const [drawn] = cube().project(ring, [0, 0, -1], { nearest: true });
  expect([drawn!.geomType, drawn!.radius]).toEqual(['circle', 3]);
  const onBall = Sphere(5).project(ring, [0, 0, -1], { nearest: true });
  // A ring of radius 3 meets a ball of radius 5 at height sqrt(25 - 9) = 4 and keeps its length.
  expect(lengthOf(onBall)).toBeCloseTo(6 * Math.PI, 5);
  expect(onBall).toHaveLength(1);
  expect(onBall[0]!.center().z).toBeCloseTo(4, 6);
});

test('leaves out what lies behind another part of the body, however narrow', () => {
  // Only two thin posts stand between the curve and the plate.
  const plate = Box(40, 10, 2);
  // Each post is 0.2 wide and stands on the plate's top at z = 1, so the plate keeps 40 - 0.4 =
  // 39.6 and the post tops supply the rest.
  const posts = [-10.3, 7.1].map((x) => Box(0.2, 10, 8).translate([x, 0, 5]));
  const part = plate.fuse(posts);
  const seen = part.project(Line([-20, 0, 30], [20, 0, 30]), [0, 0, -1], { nearest: true });
  const onPlate = seen.filter((edge) => edge.center().z < 2);
  expect(onPlate).toHaveLength(3);
  expect(lengthOf(onPlate)).toBeCloseTo(39.6, 5);
  expect(lengthOf(seen)).toBeCloseTo(40, 5);
});

test('moves wires and upright curves edge by edge', () => {
  const bent = Polyline([-2, -2, 20], [2, -2, 20], [2, 2, 20]);
  expect(lengthOf(cube().project(bent, [0, 0, -1], { nearest: true }))).toBeCloseTo(8);
  // Seen from above this circle is a segment of length 4 that is run through twice.
  const upright = CenterArc([0, 0], 2, 0, 360, new Plane([0, 0, 20], [1, 0, 0], [0, 1, 0]));
  const pieces = cube()
    .project(upright)
    .filter((edge) => edge.center().z > 0);
  expect(lengthOf(pieces)).toBeCloseTo(8, 6); // there and back
  const around = CenterArc([0, 0], 9, 0, 360);
  const [wall] = Cylinder(5, 10)
    .faces()
    .filter((face) => !face.isPlanar);
  expect(wall!.project(around)).toHaveLength(1); // along its normals
});
