/*
 * Sweeps profiles along bent and mitred paths and compares each solid with a volume worked out by
 * hand. The profiles are centred on the path, so what a bend or mitre adds outside it takes away
 * inside, and the volume is the area times the length of the path. All tests share one kernel, and
 * its bodies aren't freed in between.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { KernelCalls } from '../contract.ts';
import type { BrepId, CurveId, Point } from '../records.ts';
import { createKernelModule } from '../module.ts';

const k = (await createKernelModule()) as unknown as KernelCalls & Record<string, number>;
const AT_ORIGIN = k.SweepAnchor_AT_ORIGIN!;
const { PI } = Math;

const disc = (radius: number) => [k.create_circle([0, 0, 0], radius)];
const rectangle = (width: number, height: number) =>
  k.create_rectangle([-width / 2, -height / 2, 0], width, height);

/** The profile across the x axis. */
function standing(profile: readonly CurveId[]): readonly CurveId[] {
  const frame = k.Axis2Placement([0, 0, 0], [0, 1, 0], [0, 0, 1]);
  // The curves are moved in place, so the same ids are given back.
  for (const curve of profile) k.transform(curve, frame);
  return profile;
}

/**
 * `slice` shifts the numbering by one, so `points[at]` is the point before `point`; n points give
 * n − 1 segments.
 */
const polyline = (...points: readonly Point[]) =>
  points.slice(1).map((point, at) => k.create_line_segment(points[at]!, point));

/** 10 along x, round a corner of radius 5 to +y, and 8 on. */
function bentPath(): CurveId {
  // The angles run from (10, 0) at 3π/2 to (15, 5) at 2π, which are the ends of the two lines.
  const arc = k.trimmed_curve(k.create_circle([10, 5, 0], 5), (3 * PI) / 2, 2 * PI);
  return k.join_curves([
    ...polyline([0, 0, 0], [10, 0, 0]),
    arc,
    ...polyline([15, 5, 0], [15, 13, 0]),
  ]);
}
/**
 * 10 + 8 for the lines and a quarter of a circle of radius 5, about 25.85 in all.
 */
const bentLength = 18 + (5 * PI) / 2;

const along = (profile: readonly CurveId[]) =>
  k.curve_sweep(standing(profile), bentPath(), true, true, false, false, null, null, AT_ORIGIN);
const mitred = (profile: readonly CurveId[], ...path: readonly Point[]) =>
  k.planar_path_sweep(standing(profile), polyline(...path), AT_ORIGIN);

const corner: Point[] = [
  [0, 0, 0],
  [10, 0, 0],
  [10, 10, 0],
];
/**
 * Ends where it starts: four sides of 10 with a profile of 2 × 1 give 40 · 2 = 80.
 */
const frame: Point[] = [...corner, [0, 10, 0], [0, 0, 0]];
const zigzag: Point[] = [
  [0, 0, 0],
  [10, 0, 0],
  [14, 10, 0],
  [24, 10, 0],
];

const sweeps: [what: string, make: () => BrepId, volume: number, kinds: string][] = [
  ['a disc along lines and an arc', () => along(disc(1)), PI * bentLength, 'cylinder plane torus'],
  [
    'a pipe with a square bore',
    () => along([...disc(2), ...rectangle(1, 1)]),
    (4 * PI - 1) * bentLength,
    'cylinder plane torus',
  ],
  ['a square with a mitre', () => mitred(rectangle(2, 2), ...corner), 80, 'plane'],
  [
    'a square duct with a mitre',
    () => mitred([...rectangle(4, 4), ...disc(1)], ...corner),
    20 * (16 - PI),
    'cylinder plane',
  ],
  ['a square around a frame', () => mitred(rectangle(2, 1), ...frame), 80, 'plane'],
  [
    'a disc along a zigzag',
    () => mitred(disc(1), ...zigzag),
    PI * (20 + Math.hypot(4, 10)),
    'cylinder plane',
  ],
];

for (const [what, make, volume, kinds] of sweeps) {
  test(`${what} has its area times the length, and plain faces`, () => {
    const body = make();
    assert.deepEqual(k.check_brep(body, 2), []);
    assert.ok(k.brep_is_manifold_solid(body));
    // The allowed error is relative, one part in 10⁹ of the expected volume.
    const measured = k.brep_measure(body, 1e-9).volume;
    assert.ok(Math.abs(measured / volume - 1) < 1e-9, `${measured} instead of ${volume}`);
    const found = k.brep_dump(body, true).faces.map(({ surface }) => surface!.kind);
    assert.equal([...new Set(found)].toSorted().join(' '), kinds);
  });
}

test('a profile that reaches beyond the centre of a bend is refused', () => {
  // The disc's radius of 6 is more than the bend's 5.
  assert.throws(() => along(disc(6)), /SM_ERR_NO_RESULT.*centre of a bend/);
  // The last point rises to z = 1, while the paths above stay at z = 0.
  assert.throws(() => mitred(disc(1), [0, 0, 0], [9, 0, 0], [9, 9, 1]), /leaves its plane/);
});
