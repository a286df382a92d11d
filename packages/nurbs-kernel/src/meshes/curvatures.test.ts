/*
 * Meshes a ball and a cylinder through the kernel's calls and compares the curvatures at the mesh
 * corners with one over the radius: 1/5 both ways on the ball, 1/4 and 0 on the cylinder's side, 0
 * on its flat ends.
 */
import { expect, test } from 'vitest';
import type { KernelCalls, RawCalls } from '../contract.ts';
import { createKernelModule } from '../index.ts';

const kernel = (await createKernelModule()) as unknown as Omit<KernelCalls, 'tessellate'> &
  Pick<RawCalls, 'tessellate'>;

test.each([
  ['ball', kernel.create_sphere([0, 0, 0], 5), [[0.2, 0.2]]],
  [
    'cylinder',
    kernel.create_cylinder([0, 0, 0], 4, 10),
    [
      [0, 0],
      [0.25, 0],
    ],
  ],
] as const)('the corners of the mesh of a %s tell its curvature', (_, brep, expected) => {
  // A quarter turn about z and a shift by 7 along x, which must leave the curvatures as they are.
  kernel.transform_brep(brep, [0, -1, 0, 7, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]);
  const poly = kernel.tessellate(brep, 0.1, 15, 15, 0);
  const { k1, k2 } = kernel.poly_curvatures(poly)!;
  expect(k1.length).toBe(kernel.poly_face_indices(poly, brep).length * 3);
  const pairs = new Set(Array.from(k1, (one, at) => `${one.toFixed(6)} ${k2[at]!.toFixed(6)}`));
  const texts = expected.map(([one, other]) => `${one.toFixed(6)} ${other.toFixed(6)}`);
  // A tiny negative number prints as -0.000000, so its sign is dropped before the texts are
  // compared.
  expect([...pairs].map((pair) => pair.replaceAll('-0.0', '0.0')).toSorted()).toEqual(texts);
});

test('triangles without a body have no curvature', () => {
  const corner = Float64Array.of(0, 0, 0, 1, 0, 0, 0, 1, 0);
  const poly = kernel.poly_from_triangles(corner, Uint32Array.of(0, 1, 2));
  expect(kernel.poly_curvatures(poly)).toBeNull();
});
