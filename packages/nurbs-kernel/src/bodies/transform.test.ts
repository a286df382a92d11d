/*
 * Sends five solids through six linear maps, each with a shift, and checks volume, closedness,
 * face names and kinds of surface afterwards. The solids are made once and shared by all tests, so
 * each test transforms a copy and measures the untouched solid for comparison. A last test checks
 * that a refused matrix leaves its body as it was.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { KernelCalls } from '../contract.ts';
import type { BrepId } from '../records.ts';
import { createKernelModule } from '../module.ts';

const k = (await createKernelModule()) as unknown as KernelCalls;

const bodies: Record<string, BrepId> = {
  box: k.create_box([0, 0, 0], 1, 2, 3),
  cylinder: k.create_partial_cylinder([0, 0, 0], 2, 5, 20, 100),
  cone: k.create_cone([1, 0, 0], 2, 0, 5),
  ball: k.create_sphere([1, 1, 1], 2),
  ring: k.create_torus([0, 0, 0], 5, 1),
};

/** Columns of the linear part, and the kinds of surface that cylinders and balls have afterwards. */
const maps: Record<string, readonly [columns: readonly number[], cylinder: string, ball: string]> =
  {
    'turned upside down': [[1, 0, 0, 0, -1, 0, 0, 0, -1], 'cylinder', 'sphere'],
    mirrored: [[-1, 0, 0, 0, 1, 0, 0, 0, 1], 'cylinder', 'sphere'],
    'mirrored and enlarged': [[0, 2, 0, 2, 0, 0, 0, 0, 2], 'cylinder', 'sphere'],
    'stretched along z': [[1, 0, 0, 0, 1, 0, 0, 0, 3], 'cylinder', 'bspline'],
    'flattened and mirrored along y': [[1, 0, 0, 0, -0.2, 0, 0, 0, 1], 'bspline', 'bspline'],
    sheared: [[1, 0, 0, 0, 1, 0, 0.5, 0.3, 1], 'bspline', 'bspline'],
  };

/**
 * The nine numbers are columns, so a, b, c is the image of the x axis. For the mirrored and
 * enlarged map this gives −2 · (2 · 2) = −8, and volumes grow eightfold.
 */
const determinant = ([a, b, c, d, e, f, g, h, i]: readonly number[]) =>
  a! * (e! * i! - f! * h!) - d! * (b! * i! - c! * h!) + g! * (b! * f! - c! * e!);

for (const [name, [m, cylinder, ball]] of Object.entries(maps)) {
  test(`bodies are ${name} exactly, and stay closed and right side out`, () => {
    for (const [kind, body] of Object.entries(bodies)) {
      const copy = k.copy_brep(body);
      const faces = k.brep_faces(copy);
      k.set_face_names(
        copy,
        faces,
        faces.map(({ index }) => `face ${index}`),
      );
      // Pads each column with a 0 and adds the shift as the fourth, which makes the 16 entries of
      // a matrix stored by columns.
      const columns = [0, 3, 6].flatMap((at) => [...m.slice(at, at + 3), 0]);
      k.transform_brep(copy, [...columns, 7, 8, 9, 1]);
      const { volume } = k.brep_measure(copy, 1e-10);
      const expected = k.brep_measure(body, 1e-10).volume * Math.abs(determinant(m));
      assert.ok(Math.abs(volume / expected - 1) < 1e-9, `${kind}: ${volume}, not ${expected}`);
      assert.ok(k.brep_is_manifold_solid(copy), kind);
      // Compared as sets, so faces may change their order but no name may get lost.
      assert.deepEqual(
        new Set(k.face_attrs(copy)[1]),
        new Set(faces.map(({ index }) => `face ${index}`)),
      );
      const kinds = k.brep_faces(copy).map((face) => k.surface_data(k.face_surface(face)).kind);
      // A cylinder has flat faces too, so one face of the expected kind is enough, whereas the
      // ball must still be a single face.
      if (kind === 'cylinder') assert.ok(kinds.includes(cylinder as never), kinds.join());
      if (kind === 'ball') assert.deepEqual(kinds, [ball]);
    }
  });
}

test('a matrix with an entry that is no number changes nothing', () => {
  const copy = k.copy_brep(bodies.box!);
  // The NaN is the third entry of the third column, where z is scaled.
  const columns = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, NaN, 0, 0, 0, 0, 1];
  assert.throws(() => k.transform_brep(copy, columns), /SM_ERR_INVALID_INPUT/);
  assert.deepEqual(k.brep_bounding_box(copy, true), [0, 0, 0, 1, 2, 3]);
});
