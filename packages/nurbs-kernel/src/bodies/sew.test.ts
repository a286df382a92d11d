/*
 * Checks healing and stitching through the kernel's public calls, on bodies taken apart on
 * purpose. Solids are exploded into separate sheets a known gap apart, then closed again, and edge
 * counts, volumes and reported gaps are compared with values worked out by hand. Healing and
 * stitching change the body behind the id that they get, so what a test wants to compare has to be
 * read beforehand.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { KernelCalls } from '../contract.ts';
import type { BrepId, Point } from '../records.ts';
import { createKernelModule } from '../module.ts';

const k = (await createKernelModule()) as unknown as KernelCalls;

/** The faces of a solid, each a sheet of its own that was moved outward a little. */
function explode(body: BrepId, gap: number): BrepId {
  const sheets = k.brep_faces(body).map((face) => {
    // Copies of one body have their edges in common, so each sheet is of another one.
    const alone = k.copy_faces([k.brep_faces(k.brep_to_nurbs(body))[face.index]!]);
    const [[u0, v0], [u1, v1]] = k.face_uv_domain(face);
    const normal = k.face_outward_normal_at_uv(face, (u0 + u1) / 2, (v0 + v1) / 2);
    // The matrix is written column by column, so the shift stands in its last four numbers.
    k.transform_brep(alone, [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, ...normal.map((x) => x * gap), 1]);
    return alone;
  });
  return k.combine(sheets);
}

const size: Point = [10, 20, 5];

for (const gap of [0, 1e-7, 2e-5, 5e-4]) {
  test(`a box whose faces lie ${gap} apart heals`, () => {
    const pieces = explode(k.create_box([0, 0, 0], ...size), gap);
    // Six sheets with four edges of their own make 24; sewn in pairs, they leave 12.
    assert.equal(k.brep_edge_count(pieces), 24);
    assert.equal(k.brep_is_manifold_solid(pieces), false);
    k.heal_brep(pieces);
    assert.equal(k.brep_edge_count(pieces), 12);
    assert.ok(k.brep_is_manifold_solid(pieces));
    // Moving all faces outward adds about 2 * (200 + 100 + 50) * gap = 700 * gap, which the bound
    // of 1000 * gap covers.
    assert.ok(Math.abs(k.brep_measure(pieces, 1e-7).volume - 1000) < 1000 * gap + 1e-9);
  });
}

test('faces that are meant to lie apart stay apart', () => {
  const pieces = explode(k.create_box([0, 0, 0], ...size), 0.5);
  k.heal_brep(pieces);
  assert.equal(k.brep_edge_count(pieces), 24);
});

test('a sound body keeps its items when it is healed, and an open sheet stays a sheet', () => {
  const cone = k.create_cone([0, 0, 0], 3, 1, 5);
  const before = k.topology_tags(cone);
  k.heal_brep(cone);
  assert.deepEqual(k.topology_tags(cone), before);
  const open = k.copy_faces(k.brep_faces(cone).slice(1));
  k.heal_brep(open);
  assert.equal(k.brep_face_count(open), 2);
  assert.equal(k.brep_is_manifold_solid(open), false);
});

test('sewing tells what it closed', () => {
  const pieces = explode(k.create_box([0, 0, 0], ...size), 1e-4);
  const [done, closed, edges, vertexGap, edgeGap] = k.stitch_into_solid(pieces, 1e-3);
  assert.deepEqual([done, closed, edges], [true, true, 12]);
  // Neighbouring faces moved along perpendicular normals, so their copies of an edge or corner lie
  // √2 times the gap apart.
  for (const gap of [vertexGap, edgeGap])
    assert.ok(Math.abs(gap - Math.SQRT2 * 1e-4) < 1e-6, `${gap}`);
});

test('a closed sheet inside another one is the wall of a cavity, and one inside that a solid again', () => {
  const sheets = [9, 6, 3].map((radius) =>
    k.copy_faces(k.brep_faces(k.create_sphere([0, 0, 0], radius))),
  );
  const onion = k.combine(sheets);
  k.stitch_into_solid(onion);
  // The sphere of radius 6 is hollow and that of 3 is filled: 729 - 216 + 27 = 540.
  const expected = ((9 ** 3 - 6 ** 3 + 3 ** 3) * 4 * Math.PI) / 3;
  assert.ok(Math.abs(k.brep_measure(onion, 1e-9).volume / expected - 1) < 1e-9);
  // Each sphere counts twice, once per side: the cavity has two shells, the outer cell two and the
  // core one.
  assert.deepEqual(
    k.brep_shells(onion).map(({ kind }) => kind),
    ['outside', 'void', 'void', 'cell', 'cell', 'cell'],
  );
});
