/*
 * Bends a box into a quarter of a pipe through the deform call and checks the result by its
 * surface kinds, volume and body checks. The first test needs an exact image and undoes it with
 * the reverse map; the second drills a hole first, so that fitting is needed. Both share one
 * kernel module and one piece, whose radius sets the length of the strips.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { type KernelCalls } from '../contract.ts';
import { type BrepId, enumerations } from '../records.ts';
import { createKernelModule } from '../module.ts';
import type { SpacePiece } from './piece-maps.ts';
import type { DeformCalls } from './space-maps.ts';

const raw = await createKernelModule();
const k = raw as unknown as KernelCalls;
const deform = raw['deform__deform_brep'] as DeformCalls['deform_brep'];

const RADIUS = 5;
const roll: SpacePiece = {
  kind: 'roll',
  origin: [0, 0, 0],
  axis: [0, 1, 0],
  mid: [0, 0, -1],
  radius: RADIUS,
};

/**
 * The piece comes without an axis to sort faces by, so each face is told to follow piece 0, the
 * only one.
 */
const sent = (body: BrepId, piece: SpacePiece) =>
  deform(body, {
    pieces: [piece],
    faces: k.brep_faces(body).map(() => 0),
    tolerance: 1e-7,
  });

const kindsOf = (body: BrepId) =>
  k
    .brep_faces(body)
    .map((face) => k.surface_data(k.face_surface(face)).kind)
    .toSorted();

test('a flat strip is rolled up exactly, and laid flat again', () => {
  // From 1 below the layer that keeps its length to 1 above it: a quarter turn of a pipe.
  const strip = k.create_box([0, 0, -6], (RADIUS * Math.PI) / 2, 10, 2);
  // The layer at z = -5 is 2.5π long, a quarter turn at radius 5; z = -6 and z = -4 become radii 6
  // and 4, the two cylinders expected below.
  const [pipe, report] = sent(strip, roll);
  assert.equal(report.faces_approximated, false);
  assert.equal(report.edges_approximated, false);
  assert.deepEqual(kindsOf(pipe), ['cylinder', 'cylinder', 'plane', 'plane', 'plane', 'plane']);
  assert.ok(k.brep_is_manifold_solid(pipe));
  assert.deepEqual(k.check_brep(pipe, 2), []);
  assert.deepEqual(k.topology_tags(pipe)[0], k.topology_tags(strip)[0]); // faces keep their numbers
  const { volume } = k.brep_measure(pipe, 1e-10);
  assert.ok(Math.abs(volume - (Math.PI / 4) * (36 - 16) * 10) < 1e-8, String(volume));

  const [flat] = sent(pipe, { ...roll, kind: 'unroll' });
  assert.deepEqual(
    kindsOf(flat),
    Array.from({ length: 6 }, () => 'plane'),
  );
  assert.deepEqual(k.check_brep(flat, 2), []);
  const [box, again] = [strip, flat].map((body) => k.brep_bounding_box(body, true));
  for (const [at, side] of box!.entries()) assert.ok(Math.abs(side - again![at]!) < 1e-7);
});

test('a hole is fitted through a bend, and its volume too', () => {
  const strip = k.create_box([0, 0, -6], (RADIUS * Math.PI) / 2, 10, 2);
  // Runs from z = -7 to -3, so it sticks out by 1 on both sides of the strip.
  const hole = k.create_cylinder([3, 5, -7], 2, 4);
  const plate = k.boolean(strip, hole, enumerations.BooleanOp.DIFFERENCE);
  const [bent, report] = sent(plate, roll);
  assert.equal(report.faces_approximated, true);
  assert.ok(report.max_error < 1e-7);
  assert.deepEqual(k.check_brep(bent, 2), []);
  // Half of the sheet is stretched, half of it is pressed together, so its volume stays.
  const { volume } = k.brep_measure(bent, 1e-9);
  // 50π for the pipe less 8π for the hole, about 131.95.
  const expected = (Math.PI / 4) * (36 - 16) * 10 - Math.PI * 4 * 2;
  assert.ok(Math.abs(volume - expected) < 1e-6, `${volume}, not ${expected}`);
});
