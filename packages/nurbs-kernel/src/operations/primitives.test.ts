/*
 * Builds solids through a single kernel module and compares them with plain geometry: volume,
 * number of faces and being closed. The other tests check that equal solids share a prototype
 * while names, moves and deletion stay with one body, and that unusable sizes throw.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { KernelCalls } from '../contract.ts';
import type { BrepId } from '../records.ts';
import { createKernelModule } from '../module.ts';

const k = (await createKernelModule()) as unknown as KernelCalls;
const { PI } = Math;

/**
 * The volumes follow from the sizes: the blunt cone has PI * 3 / 3 * (4 + 2 + 1) = 7 PI. The
 * quarter cylinder has 5 faces: its wall, two ends and two flat cuts.
 */
const solids: Record<string, readonly [make: () => BrepId, volume: number, faces: number]> = {
  'part of a cylinder': [() => k.create_partial_cylinder([0, 0, 0], 2, 3, 30, 90), 3 * PI, 5],
  'blunt cone': [() => k.create_cone([1, 2, 3], 2, 1, 3), 7 * PI, 3],
  'cone on its tip': [() => k.create_cone([0, 0, 0], 0, 3, 4), 12 * PI, 2],
  'part of a cone': [() => k.create_partial_cone([0, 0, 0], 3, 0, 4, 10, 180), 6 * PI, 4],
  pyramid: [() => k.create_pyramid([0, 0, -1], 3, 4), 12, 5],
};

for (const [name, [make, volume, faces]] of Object.entries(solids)) {
  test(`a ${name} is closed and as large as it must be`, () => {
    const body = make();
    assert.ok(Math.abs(k.brep_measure(body, 1e-10).volume / volume - 1) < 1e-12);
    assert.equal(k.brep_face_count(body), faces);
    assert.ok(k.brep_is_manifold_solid(body));
  });
}

test('equal solids have their shape in common, and none of their fates', () => {
  const [first, second] = [k.create_box([0, 0, 0], 1, 2, 3), k.create_box([0, 0, 0], 1, 2, 3)];
  assert.equal(k.brep_prototype(first)[0], k.brep_prototype(second)[0]);
  assert.notDeepEqual(k.topology_tags(first), k.topology_tags(second));
  k.set_face_names(first, k.brep_faces(first), ['painted']);
  k.transform_brep(first, [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 9, 0, 0, 1]);
  k.delete_brep(first);
  // These 190 different boxes are more than RecentSolids keeps, so it lets go of the shared solid;
  // the second body must live on by its own use of it.
  for (let size = 10; size < 200; size += 1) k.delete_brep(k.create_box([0, 0, 0], size, 1, 1));
  assert.deepEqual(k.brep_bounding_box(second, true), [0, 0, 0, 1, 2, 3]);
  assert.deepEqual(
    k.face_attrs(second)[1],
    Array.from({ length: 6 }, () => null),
  );
});

test('sizes that make no solid are refused', () => {
  for (const make of [
    () => k.create_box([0, 0, 0], NaN, 1, 1),
    () => k.create_box([0, Infinity, 0], 1, 1, 1),
    () => k.create_cylinder([0, 0, 0], 1e-9, 1), // would lose its wall
    () => k.create_cone([0, 0, 0], 1, -1, 1),
  ]) {
    assert.throws(make, /SM_ERR_INVALID_INPUT/);
  }
});
