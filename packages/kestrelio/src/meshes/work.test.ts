/*
 * Checks what can be done with triangle meshes: Booleans, decimation, repair, conversion to solid
 * parts and plane sections. The meshes mostly come from tessellated solids whose volume is easy to
 * work out, and helpers then damage them by taking out triangles, splitting shared points or
 * shifting coordinates. Results are judged by volume, triangle count and closedness rather than by
 * exact triangles, and the error tests match pieces of the messages.
 */
import { describe, expect, test } from 'vitest';
import { Box, Cylinder, Mesh, Plane, Pos, Sphere, Torus, X, tessellate } from '../index.ts';
import { _loopArea, _straightened } from './section.ts';

/**
 * The box is centred on `at`: size 10 at the origin spans -5 to 5 on each axis, which the volumes
 * and bounds expected below rely on.
 */
const boxMesh = (size: number, at = [0, 0, 0]) =>
  Box(size, size, size)
    .moved(Pos(at as [number, number, number]))
    .mesh();

/** The mesh without its triangles from one number to another. */
const without = ({ vertices, triangles }: Mesh, from: number, to: number) =>
  new Mesh(vertices, [...triangles.slice(0, 3 * from), ...triangles.slice(3 * to)]);

/** The mesh as files have it: each triangle with points of its own. */
const asSoup = ({ vertices, triangles }: Mesh) =>
  new Mesh(
    Array.from(triangles).flatMap((point) =>
      Array.from(vertices.subarray(3 * point, 3 * point + 3)),
    ),
    triangles.map((_, at) => at),
  );

describe('Booleans', () => {
  test('join, cut and intersect exactly, also far from the origin', () => {
    // The boxes overlap in a cube of side 5, which gives 2000 - 125 = 1875, 1000 - 125 = 875 and
    // 125. The second box is a soup, so operands need not share points between triangles.
    for (const at of [0, 1000.123456789]) {
      const a = boxMesh(10, [at, 0, 0]);
      const b = asSoup(boxMesh(10, [at + 5, 5, 5]));
      expect(a.fuse(b).volume).toBeCloseTo(1875, 8);
      expect(a.cut(b).volume).toBeCloseTo(875, 8);
      const common = a.intersect(b);
      expect(common.volume).toBeCloseTo(125, 8);
      expect(common.bbox().min.x).toBeCloseTo(at, 10);
      expect(common.isClosed()).toBe(true);
      expect(common.normals).toHaveLength(9 * common.length);
    }
    const apart = boxMesh(2).fuse(boxMesh(2, [9, 0, 0]));
    expect(apart.volume).toBeCloseTo(16, 10);
  });

  test('say what is wrong', () => {
    const box = boxMesh(10);
    expect(() => box.fuse(new Mesh([], []))).toThrow('mesh Booleans need triangles');
    expect(() => box.cut(Box(1, 1, 1) as never)).toThrow(
      /^cannot cut a mesh with .*part\.mesh\(\)/,
    );
    expect(() => box.cut(without(box, 0, 1))).toThrow('mesh.repaired() closes them');
    // Reversing the whole index list also reverses the corner order within each triangle, so the
    // mesh stays closed but faces inward.
    const insideOut = new Mesh(box.vertices, box.triangles.toReversed());
    expect(() => box.cut(insideOut)).toThrow('a mesh is inside out; mesh.repaired() turns');
    expect(() => box.cut(new Mesh([0, 0, 0, 1, 0, 0], [0, 1, 1]))).toThrow(
      'the mesh may have no triangle with an area',
    );
  });
});

describe('decimate', () => {
  const ball = () => tessellate(Sphere(10), 0.02, 8);

  test('leaves as many triangles as asked, closed and near the mesh', () => {
    const mesh = ball();
    const thin = mesh.decimate(null, { triangles: 500 });
    expect(Math.abs(thin.length - 500)).toBeLessThan(30);
    expect(thin.isClosed()).toBe(true);
    expect(thin.volume / mesh.volume).toBeCloseTo(1, 1);
    expect(mesh.decimate(0.5).length / mesh.length).toBeCloseTo(0.5, 1);
    const close = mesh.decimate(null, { tolerance: 0.1 });
    expect(close.length).toBeLessThan(mesh.length / 2);
    expect(Math.abs(close.volume / mesh.volume - 1)).toBeLessThan(0.02);
  });

  test('keeps corners and borders', () => {
    // The centred box is 30 high and the cylinder 20, so it sticks out by 5 at each end and its
    // top lies at z = 15. The check with `toBe` allows no rounding: decimation must not move these
    // corners.
    const rod = tessellate(Cylinder(5, 20).fuse(Box(4, 4, 30)), 0.01, 5);
    const thin = rod.decimate(0.6);
    expect(thin.bbox().max.z).toBe(15);
    expect(thin.volume / rod.volume).toBeCloseTo(1, 2);
    const open = without(ball(), 0, 40);
    // Open edges are counted, so merging points along the border of the hole would fail here.
    expect(open.decimate(0.5)._openEdgeCount()).toBe(open._openEdgeCount());
    expect(() => open.decimate(1)).toThrow('decimate: give the fraction to remove');
  });
});

describe('repair', () => {
  test('fills holes, flat or not, and leaves the triangles alone', () => {
    for (const mesh of [boxMesh(10), tessellate(Sphere(10)), tessellate(Torus(10, 3), 0.1, 10)]) {
      // The box has only 12 triangles and loses two, numbers 5 and 6; a mesh of more than 60 loses
      // 20.
      const open = without(mesh, 5, 60 < mesh.length ? 25 : 7);
      const filled = open.fillHoles();
      expect(filled.isClosed()).toBe(true);
      // The old triangles must stay first and in order, with the filling appended after them.
      expect(filled.triangles.slice(0, open.triangles.length)).toEqual(open.triangles);
      expect(Math.abs(filled.volume / mesh.volume - 1)).toBeLessThan(0.05);
    }
    const whole = boxMesh(3);
    expect(whole.fillHoles().triangles).toEqual(whole.triangles);
  });

  test('joins points, turns triangles outward, and leaves cavities', () => {
    const hollow = tessellate(Box(10, 10, 10).cut(Box(4, 4, 4)));
    const { vertices, triangles } = asSoup(hollow);
    const mixed = triangles.slice();
    // Each index is a multiple of three, so a swap exchanges the first two corners of one triangle
    // and turns it over.
    for (const at of [0, 9, 12, 45, 66]) [mixed[at], mixed[at + 1]] = [mixed[at + 1]!, mixed[at]!];
    const broken = new Mesh(vertices, [...mixed.slice(6), 0, 0, 1]);
    const repaired = broken.repaired();
    expect(repaired.isClosed()).toBe(true);
    // 1000 - 64 = 936 holds only if the walls of the cavity face into it; turned the other way
    // they would add up to 1064. The two boxes have 8 corners each, hence 16 points.
    expect(repaired.volume).toBeCloseTo(936, 9);
    expect(repaired.vertices).toHaveLength(3 * 16);
  });

  // Each triangle of such files is rounded for itself, so neighbours differ in the last digits.
  const jitter = (digit: number) => {
    // The offsets repeat from run to run: the remainders 7, 3, 10, 6 and so on become 0.4, -0.4, 1
    // and 0.2 times `digit`, always within one `digit` either way. The counter runs on between
    // calls, so equal coordinates of neighbouring triangles can get different offsets.
    let turn = 0;
    return (value: number) => value + (((turn += 7) % 11) / 5 - 1) * digit;
  };
  // Shaking before rounding can push equal values to different decimals: 20.123456789 becomes
  // 20.1235, but 20.1234 once 0.00001 is taken off.
  const shaken = jitter(1e-5);
  for (const [what, round] of [
    ['the last digits', jitter(1e-6)],
    ['four decimals', (value: number) => Number(shaken(value).toFixed(4))],
  ] as const) {
    test(`joins triangles that differ in ${what}`, () => {
      const plate = Box(40, 20, 8).cut(Cylinder(3, 20)).mesh();
      const { vertices, triangles } = asSoup(plate.translate([0.123456789, 0, 0]));
      const repaired = new Mesh(vertices.map(round), triangles).repaired();
      expect(repaired.isClosed()).toBe(true);
      expect(repaired).toHaveLength(plate.length);
      expect(repaired.volume).toBeCloseTo(plate.volume, 1);
    });
  }

  test('keeps details that are smaller than what it could join', () => {
    // The hole is 1e-4 wide and the jitter at most 1e-6, so joining must bridge the jitter without
    // closing the hole. A lost detail would show in the triangle count.
    const plate = Box(40, 20, 8)
      .cut(Box(1e-4, 1e-4, 20))
      .mesh();
    const { vertices, triangles } = asSoup(plate);
    const repaired = new Mesh(vertices.map(jitter(1e-6)), triangles).repaired();
    expect(repaired).toHaveLength(plate.length);
    expect(repaired.isClosed()).toBe(true);
  });

  test('refuses what would have no volume', () => {
    const { vertices, triangles } = asSoup(boxMesh(10));
    const torn = new Mesh(vertices.map(jitter(0.01)), triangles);
    const flat = new Mesh([0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0], [0, 1, 2, 0, 2, 3]);
    for (const mesh of [torn, flat]) {
      expect(() => mesh.repaired()).toThrow('enclose nothing, or lie too far apart');
    }
    expect(() => torn.fillHoles()).toThrow('mesh.repaired() joins points');
  });
});

describe('toPart', () => {
  test('makes one face of what lies in one plane', () => {
    // The through hole adds four walls to the six faces. The 2 by 2 by 2 box lies inside that hole
    // and takes nothing off, so 10 faces remain.
    const bored = Box(20, 20, 10)
      .cut(Box(5, 5, 30))
      .cut(Box(2, 2, 2));
    for (const [part, faces] of [
      [Box(10, 20, 30), 6],
      [bored, 10],
      [Box(10, 10, 10).cut(Box(4, 4, 4)), 12],
    ] as const) {
      const copy = asSoup(tessellate(part)).toPart();
      expect(copy.faces()).toHaveLength(faces);
      expect(copy.volume).toBeCloseTo(part.volume, 8);
      expect(copy.isValid()).toBe(true);
    }
    const ball = tessellate(Sphere(10));
    // The moved box spans x from 0 to 20 and so covers the half of the ball with positive x.
    const cut = ball.toPart().cut(Box(20, 20, 20).moved(Pos(10, 0, 0)));
    expect(cut.volume).toBeCloseTo(ball.volume / 2, 0);
  });

  test('says what is wrong', () => {
    const ball = tessellate(Sphere(10));
    expect(() => ball.toPart(3)).toThrow(
      `toPart: the part would get ${ball.length} faces, more than maxFaces=3, and Booleans on it would be slow; decimate the mesh first (mesh.decimate(null, { triangles: 4 }))`,
    );
    expect(() => ball.toPart(2.5)).toThrow('toPart: maxFaces must be a whole number');
    const { vertices, triangles } = ball;
    const insideOut = new Mesh(vertices, triangles.toReversed());
    expect(() => insideOut.toPart()).toThrow('mesh.repaired() turns them outward');
    // Without one triangle, its three sides each belong to a single neighbour.
    expect(() => without(ball, 0, 1).toPart()).toThrow('toPart: the mesh is open (3 open edges)');
  });
});

describe('sections', () => {
  test('cut outlines around what is inside, in layers', () => {
    // A height of 6 in steps of 2 gives three layers. Each has the outline of 2 * (10 + 8) = 36
    // and the circle of 4π.
    const mesh = tessellate(Box(10, 8, 6).cut(Cylinder(2, 20)), 0.001, 2);
    const layers = mesh.slices(2);
    expect(layers).toHaveLength(3);
    for (const wires of layers) {
      expect(wires.map((wire) => wire.isClosed)).toEqual([true, true]);
      expect(wires[0]!.length + wires[1]!.length).toBeCloseTo(36 + 4 * Math.PI, 2);
    }
    // The step exceeds the width of 10, yet one layer comes out. Its length 2 * (8 + 6) = 28 shows
    // that it misses the hole; at x = 0 the outlines would be 2 by 6, with length 16.
    expect(mesh.slices(15, X).map((wires) => wires[0]!.length)).toEqual([28]);
    expect(without(mesh, 0, 2).section(Plane.XY).length).toBeGreaterThan(0);
    expect(() => mesh.slices(NaN)).toThrow('slices: the step must be positive');
  });

  test('leave out points where an outline runs on', () => {
    const square = [
      [0, 0, 0],
      [1, 0, 0],
      [1, 1, 0],
      [0, 1, 0],
    ] as [number, number, number][];
    // A closed outline repeats its first point at the end, and the result drops that repeat. An
    // open one keeps both ends, so four points in a row become two.
    expect(_straightened([...square, square[0]!], true, 1e-9)).toEqual(square);
    expect(
      _straightened(
        [
          [0, 0, 0],
          [1, 0, 0],
          [2, 0, 0],
          [3, 0, 0],
        ],
        false,
        1e-9,
      ),
    ).toHaveLength(2);
    // The sign tells the direction: counterclockwise as seen against the plane's normal is
    // positive.
    expect(_loopArea(square, Plane.XY)).toBe(1);
    expect(_loopArea(square.toReversed(), Plane.XY)).toBe(-1);
  });
});
