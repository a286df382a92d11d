/*
 * Runs the compiled module's sweeps end to end and holds the results against volumes and areas
 * that can be worked out by hand. Solids go through one shared helper that checks validity,
 * closedness, face count and volume; sheets are judged by area. The curves are made through the
 * module and named by ids, so a test that rotates a profile changes it for the sweeps after it.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { KernelCalls } from '../contract.ts';
import type { BrepId } from '../records.ts';
import { createKernelModule } from '../module.ts';

const k = (await createKernelModule()) as unknown as KernelCalls & Record<string, number>;
const AT_ORIGIN = k.SweepAnchor_AT_ORIGIN!;

/**
 * The volume is compared as a ratio, so `accuracy` is relative: 1e-6 of 20π allows an error of
 * about 6e-5.
 */
function assertSolid(body: BrepId, volume: number, faces: number, accuracy = 1e-6): void {
  assert.deepEqual(k.check_brep(body, 2), []);
  assert.ok(k.brep_is_manifold_solid(body));
  assert.equal(k.brep_face_count(body), faces);
  const measured = k.brep_measure(body, 1e-9).volume;
  assert.ok(Math.abs(measured / volume - 1) < accuracy, `${measured} instead of ${volume}`);
}

const square = (side: number) => k.create_rectangle([-side / 2, -side / 2, 0], side, side);

test('a tube along a helix has the volume of its section times its length', () => {
  const turns = 5;
  const helix = k.create_helix([0, 0, 0], 20, 10, 10, turns, true as never);
  const [from, to] = k.curve_parameter_range(helix);
  const length = k.curve_length(helix, from, to);
  const places = Array.from({ length: 129 }, (_, i) => from + ((to - from) * i) / 128);
  // The helix winds around the z axis at radius 10, so x and y divided by 10 give a unit vector
  // away from that axis.
  const outward = places.flatMap((t) => {
    const [x, y] = k.curve_evaluate(helix, t);
    return [x / 10, y / 10, 0];
  });
  const profile = [k.create_circle([0, 0, 0], 1)];
  const tube = k.oriented_sweep(profile, helix, places, outward, true, null);
  assertSolid(tube, Math.PI * length, 3);
  const twisted = k.oriented_sweep(
    square(1),
    helix,
    places,
    outward,
    true,
    places.map((t) => 1 + t),
  );
  // The side grows as 1 + t for t from 0 to 1, so the mean section is ∫(1 + t)² dt = (8 − 1) / 3 =
  // 7/3.
  assertSolid(twisted, (length * 7) / 3, 6, 1e-5);
});

test('a profile keeps its place to the path, and turns with it', () => {
  const path = k.trimmed_curve(k.create_circle([-10, 0, 0], 10), 0, Math.PI / 2);
  const upright = square(2);
  for (const side of upright) k.rotate(side, [0, 0, 0], [1, 0, 0], 90);
  const sweep = (anchor: number | null, still = false) =>
    k.curve_sweep(upright, path, true, true, false, still, null, null, anchor);
  // The section of 4 travels a quarter circle of radius 10, which is 5π long: 4 · 5π = 20π.
  assertSolid(sweep(AT_ORIGIN), 20 * Math.PI, 6);
  assertSolid(sweep(null), 20 * Math.PI, 6);
  // Without turning, only the way across the section counts: 4 times the 10 that the path gains in
  // y.
  assertSolid(sweep(AT_ORIGIN, true), 40, 6);
  for (const side of upright) k.rotate(side, [3, 0, 0], [0, 1, 0], 180); // it moves out by 6
  // The square's centre now lies at x = 6, 16 from the bend's axis at x = −10: 4 · 16 · π/2 = 32π.
  assertSolid(sweep(AT_ORIGIN), 32 * Math.PI, 6);
  assertSolid(sweep(null), 20 * Math.PI, 6);
  for (const side of upright) k.rotate(side, [-2, 0, 0], [0, 1, 0], 180); // and in again, across the axis
  assert.throws(() => sweep(AT_ORIGIN), /beyond the centre of a bend/);
});

test('a profile grows along a line', () => {
  const path = k.create_line_segment([0, 0, 0], [0, 0, 6]);
  const rule = (start: number, end: number) =>
    k.create_canonical_curve(
      [
        [start, 0, 0],
        [end, 0, 0],
      ],
      [0, 6],
      [2, 2],
      null,
      1,
    );
  const [one, other] = [rule(0, 0), rule(1, 2)];
  const body = k.curve_sweep(square(1), path, true, true, false, false, one, other, AT_ORIGIN);
  // The scale runs from 1 to 2 over a length of 6, so the volume is 6 · 7/3 = 14.
  assertSolid(body, 14, 6);
});

test('an open chain sweeps a sheet, a closed one a solid', () => {
  const chain = [
    k.create_line_segment([1, 0, 0], [3, 0, 0]),
    k.create_line_segment([3, 0, 0], [3, 0, 4]),
  ];
  const areaOf = (body: BrepId) => {
    assert.deepEqual(k.check_brep(body, 2), []);
    return k.brep_measure(body, 1e-9).area;
  };
  const pulled = k.linear_sweep(chain, [0, 1, 0], 5, false as never);
  assert.ok(Math.abs(areaOf(pulled) - 30) < 1e-9);
  // Two rectangles have eight sides, and the one they share counts once.
  assert.equal(k.brep_edge_count(pulled), 7);
  const turned = k.rotational_sweep(chain, [0, 0, 0], [0, 0, 1], 360, false as never);
  // The ring has 9π − π = 8π and the wall 2π · 3 · 4 = 24π.
  assert.ok(Math.abs(areaOf(turned) - 32 * Math.PI) < 1e-6);
  const [ring, wall] = k.brep_faces(turned);
  assert.deepEqual(
    [ring, wall].map((face) => k.surface_data(k.face_surface(face!)).kind),
    ['plane', 'cylinder'],
  );
  assertSolid(k.linear_sweep(square(2), [0, 0, 1], 5, true as never), 20, 6);
});
