/*
 * Builds skins through the kernel's calls and compares them with volumes and face counts worked
 * out by hand. All tests share one kernel module, in which each makes its own curves. A common
 * helper first demands a valid solid and then measures it, while sections that can't be skinned
 * have to throw.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { KernelCalls } from '../contract.ts';
import type { BrepId, CurveId, KernelFace } from '../records.ts';
import { createKernelModule } from '../module.ts';

const k = (await createKernelModule()) as unknown as KernelCalls;

const circle = (radius: number, z: number) => [k.create_circle([0, 0, z], radius)];
const rectangle = (width: number, height: number, z: number) =>
  k.create_rectangle([-width / 2, -height / 2, z], width, height);

/**
 * The counts tell where one section ends and the next begins in the flat list, so both must keep
 * the same order.
 */
function skinned(sections: readonly (readonly CurveId[])[], degree = 1): BrepId {
  const counts = sections.map(({ length }) => length);
  return k.create_skin_primitive(counts, sections.flat(), degree, true);
}

/**
 * The accuracy is a share of the volume, not an absolute difference.
 */
function assertSolid(body: BrepId, volume: number, faces: number, accuracy = 1e-9): void {
  assert.deepEqual(k.check_brep(body, 2), []);
  assert.ok(k.brep_is_manifold_solid(body));
  assert.equal(k.brep_face_count(body), faces);
  const measured = k.brep_measure(body, 1e-10).volume;
  assert.ok(Math.abs(measured / volume - 1) < accuracy, `${measured} instead of ${volume}`);
}

test('sections make a solid: ruled walls between two, smooth ones through more', () => {
  // A frustum holds π · h · (R² + R · r + r²) / 3, here π · 6 · (4 + 2 + 1) / 3 = 14π, between one
  // wall and two caps.
  assertSolid(skinned([circle(2, 0), circle(1, 6)]), 14 * Math.PI, 3);
  assertSolid(skinned([circle(1, 6), circle(2, 0)]), 14 * Math.PI, 3);
  assertSolid(skinned([circle(2, 6), circle(2, 0)]), 24 * Math.PI, 3);
  const steps = skinned([circle(2, 0), circle(1, 6), circle(1, 9)]);
  const kinds = k.brep_faces(steps).map((face) => k.surface_data(k.face_surface(face)).kind);
  assert.deepEqual(kinds.toSorted(), ['cone', 'cylinder', 'plane', 'plane']);
  // The same rule with areas: 6 · (8 + 2 + √(8 · 2)) / 3 = 28.
  assertSolid(skinned([rectangle(2, 4, 0), rectangle(1, 2, 6)]), 28, 6);
  assertSolid(skinned([circle(2, 0), circle(1, 6), circle(2, 12)]), 28 * Math.PI, 4);
  // The side is 2 + 8 t (1 − t) wide.
  assertSolid(skinned([rectangle(2, 2, 0), rectangle(4, 4, 6), rectangle(2, 2, 12)], 2), 137.6, 6);
});

test('a profile keeps its holes', () => {
  const tube = (radius: number, z: number) => [...circle(radius, z), ...rectangle(1, 1, z)];
  // One round wall, four walls of the hole and two caps make 7 faces. The circle and the square
  // don't run end to end, so their curves are paired by order alone.
  assertSolid(skinned([tube(2, 0), tube(1, 6)]), 14 * Math.PI - 6, 7);
});

test('a skin that runs on to its first section is a ring', () => {
  const sections = Array.from({ length: 24 }, (_, i) => {
    const [square] = [rectangle(1, 1, 0)];
    for (const side of square) {
      // The square must stand upright before it swings around the axis at x = 5. The 24 steps of
      // 15° stop short of a full turn, so the first section isn't repeated.
      k.rotate(side, [0, 0, 0], [1, 0, 0], 90);
      k.rotate(side, [5, 0, 0], [0, 0, 1], i * 15);
    }
    return square;
  });
  const counts = sections.map(({ length }) => length);
  const [ring] = k.skin(sections.flat(), counts, 3, [], [], true, true, null, null);
  // An area of 1 carried along a circle of radius 5 sweeps 10π, by Pappus. There are no caps, and
  // a spline through 24 sections only comes near the circle, hence the wider accuracy.
  assertSolid(ring, 10 * Math.PI, 4, 1e-4);
});

test('a network of parabolas is the surface that they lie on', () => {
  // z = x² − y² over a square, by sections along x and rails along y.
  const curve = (at: (t: number) => [number, number, number], middle: [number, number, number]) =>
    k.create_canonical_curve([at(0), middle, at(1)], [0, 1], [3, 3], null, 2);
  const along = (y: number) => curve((x) => [x, y, x * x - y * y], [0.5, y, -y * y]);
  const across = (x: number) => curve((y) => [x, y, x * x - y * y], [x, 0.5, x * x]);
  const places = [0, 0.3, 1];
  const net = k.gordon(places.map(along), places, [0, 1].map(across), [0, 1]);
  const [face] = k.brep_faces(net);
  for (const [x, y] of [
    [0.5, 0.5],
    [0.2, 0.9],
  ] as const) {
    assert.ok(k.nearest_point(net, [x, y, x * x - y * y]).distance < 1e-9);
  }
  assert.equal(k.face_edges(face!).length, 4);
  // The second rail lies at x = 1, so at 0.9 it no longer meets the sections.
  assert.throws(() => k.gordon(places.map(along), places, [0, 1].map(across), [0, 0.9]), /misses/);
});

test('sections of other curves are matched', () => {
  // A square and the circle around it, cut into quarters opposite its corners.
  const square = rectangle(2, 2, 0);
  const cone = skinned([square, circle(Math.SQRT2, 3)]);
  const quarter = (Math.PI / 2 - 1) / 2; // what an arc adds to a side of the square
  assert.equal(k.brep_face_count(cone), 6);
  assert.deepEqual(k.check_brep(cone, 2), []);
  const { volume } = k.brep_measure(cone, 1e-9);
  // The bounds are the prism over the square, 4 · 3, and the cylinder over the circle, since 4 + 8
  // · quarter = 2π.
  assert.ok(volume > 12 && volume < 3 * (4 + 8 * quarter), `${volume}`);
  // Started elsewhere, and run the other way: it doesn't twist.
  const turned = rectangle(2, 2, 3);
  for (const side of turned) k.reverse_curve(side);
  // Reversing each side breaks the chain unless their order is reversed too.
  const [a, b, c, d] = turned.toReversed();
  assertSolid(skinned([square, [c!, d!, a!, b!]]), 12, 6);
  const offset = k.create_circle([0, 0, 3], 1);
  k.rotate(offset, [0, 0, 0], [0, 0, 1], 100);
  assertSolid(skinned([circle(1, 0), [offset]]), 3 * Math.PI, 3);
  assert.throws(() => skinned([square, [turned[0]!]]), /all closed or all open/);
});

test('a skin leaves along a direction, or as a face goes on', () => {
  // Two sections alone allow only degree 1; a cubic needs a speed at both ends as well.
  const skin = (start: readonly number[], end: readonly number[], face: KernelFace | null = null) =>
    k.skin([...circle(1, 0), ...circle(1, 4)], [1, 1], 3, start, end, false, true, face, null);
  const [straight, ...none] = skin([0, 0, 1], [0, 0, 1]);
  assertSolid(straight, 4 * Math.PI, 3);
  assert.deepEqual(none, [0, 0]);
  // Along x at first: the middle line is x = 4 t (1 − t)², and the volume stays, by Cavalieri.
  const [leaning] = skin([1, 0, 1], [0, 0, 1]);
  // The middle line strays furthest at t = 1/3, by 16/27.
  assert.ok(Math.abs(k.brep_measure(leaning, 1e-9).volume / (4 * Math.PI) - 1) < 0.2);

  // Its top lies at z = 0 with radius 1, right where the skin's first circle is.
  const cylinder = k.create_cylinder([0, 0, -3], 1, 3);
  const wall = k
    .brep_faces(cylinder)
    .find((face) => k.surface_data(k.face_surface(face)).kind === 'cylinder')!;
  const top = k
    .brep_faces(cylinder)
    .find((face) => k.face_outward_normal_at_uv(face, 0, 0)[2] > 0.9)!;
  const [goingOn, miss] = skin([], [0, 0, 1], wall);
  assertSolid(goingOn, 4 * Math.PI, 3);
  assert.ok(miss < 1e-6);
  // Away over the edge of the top: it flares.
  const [flared, flareMiss] = skin([], [0, 0, 1], top);
  assert.ok(flareMiss < 1e-6);
  assert.ok(k.brep_measure(flared, 1e-9).volume > 4 * Math.PI * 1.2);
});

test('round skins can be hollowed', () => {
  // Double knots, which whole circles usually have, would keep OpenCascade from moving the wall inward.
  const cup = skinned([circle(2, 0), circle(2.5, 3), circle(3, 6)], 2);
  const top = k.brep_faces(cup).find((face) => k.face_outward_normal_at_uv(face, 0, 0)[2] > 0.9)!;
  const walls = k.shell_brep(cup, [top], 0.3, false, true);
  const frustum = (low: number, high: number, height: number) =>
    (Math.PI * height * (low * low + low * high + high * high)) / 3;
  // The wall leans by 1 in 6, so a thickness of 0.3 measures 0.3 · √(1 + 1/36) ≈ 0.304
  // horizontally.
  const aside = (0.3 * Math.sqrt(37)) / 6;
  // The hollow starts at z = 0.3, where the outside has radius 2.05, which leaves about 1.746
  // inside.
  const inner = frustum(2 + 0.3 / 6 - aside, 3 - aside, 5.7);
  assert.ok(k.brep_is_manifold_solid(walls));
  const expected = frustum(2, 3, 6) - inner;
  assert.ok(Math.abs(k.brep_measure(walls, 1e-7).volume / expected - 1) < 1e-5);
});

test('a skin may turn back, but not run through itself', () => {
  // Up the outside, in across the rim and down the inside: 5³ − 4³ = 61, with three bands of four
  // walls and two caps.
  const cup = [rectangle(5, 5, 0), rectangle(5, 5, 5), rectangle(4, 4, 5), rectangle(4, 4, 1)];
  assertSolid(skinned(cup), 61, 14);
  const message = /the skin runs through itself/;
  for (const degree of [1, 2]) {
    assert.throws(() => skinned([circle(1, 0), circle(1, 9), circle(1, 5)], degree), message);
  }
  const [low, high, between] = [0, 9, 5].map((z) => rectangle(3, 3, z));
  assert.throws(() => skinned([low!, high!, between!], 2), message);
  // The tilt takes one edge down to z = 1 − 3 · sin 60° ≈ −1.6, through the first section's plane.
  const tilted = rectangle(6, 6, 2);
  for (const side of tilted) k.rotate(side, [0, 0, 0], [0, 1, 0], 60);
  assert.throws(() => skinned([rectangle(6, 6, 0), tilted]), message);
});
