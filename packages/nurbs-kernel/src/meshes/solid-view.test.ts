/*
 * Compares two meshes of the same solid: the view from `solid_view` must hold the triangles of
 * `tessellate` in the same order and under the same faces, and its lines must follow the list of
 * edges without seams. The tests share one kernel, made before they run. Where no view is made the
 * result is null, as the last test expects of a cone with a tip.
 */
import { expect, test } from 'vitest';
import type { KernelCalls, RawCalls } from '../contract.ts';
import { createKernelModule } from '../index.ts';

const kernel = (await createKernelModule()) as unknown as Omit<KernelCalls, 'tessellate'> &
  Pick<RawCalls, 'tessellate'>;

const drilled = () =>
  kernel.boolean(
    kernel.create_box([0, 0, 0], 40, 20, 5),
    kernel.create_cylinder([20, 10, -1], 3, 7),
    2, // difference
  );

test.each([
  ['a drilled plate', drilled],
  ['a ball, whose poles are no edges', () => kernel.create_sphere([1, 2, 3], 4)],
  ['a ring, which meets itself in both of its edges', () => kernel.create_torus([0, 0, 0], 5, 1)],
])('%s is seen with the triangles of its mesh, and with its edges in their order', (_, make) => {
  const brep = make();
  const { faces, edges } = kernel.solid_view(brep, 0.1, 20)!;
  const poly = kernel.tessellate(brep, 0.1, 20, 20, 0);
  const mesh = kernel.poly_arrays(poly, false);

  const owners = faces.faceGroups.flatMap(({ count, faceId }) =>
    Array.from({ length: count / 3 }, () => faceId),
  );
  expect(owners).toEqual(Array.from(kernel.poly_face_indices(poly, brep)));
  const placesOf = (vertices: ArrayLike<number>, corners: Uint32Array) =>
    Array.from(corners, (corner) => [0, 1, 2].map((axis) => vertices[3 * corner + axis]!));
  // A triangle takes four numbers in `mesh.faces`, the first of them its count of corners, which
  // is dropped here.
  const expected = placesOf(
    mesh.points,
    mesh.faces.filter((__, at) => at % 4 !== 0),
  );
  // Corners are compared by position, so a triangle that begins at another corner fails too. The
  // limit of 1e-5 leaves room for the view's rounding to 32 bits.
  const farthest = placesOf(faces.vertices, faces.triangles).reduce(
    (most, place, at) =>
      Math.max(most, ...place.map((value, axis) => Math.abs(value - expected[at]![axis]!))),
    0,
  );
  expect(farthest).toBeLessThan(1e-5);

  // The view numbers its groups without seams, so seams must leave this list before both are
  // matched by position.
  const seams = new Set(kernel.seam_edges(brep));
  const drawn = kernel.brep_edges(brep).filter((__, index) => !seams.has(index));
  expect(edges.edgeGroups).toHaveLength(drawn.length);
  for (const [at, { start }] of edges.edgeGroups.entries()) {
    const [from, to] = kernel.edge_parameter_range(drawn[at]!);
    const curve = kernel.edge_curve(drawn[at]!);
    const distances = [from, to].map((parameter) => {
      const end = kernel.curve_evaluate(curve, parameter);
      return Math.hypot(...end.map((value, axis) => value - edges.lines[start + axis]!));
    });
    expect(Math.min(...distances)).toBeLessThan(1e-5); // the line begins at one of the edge's ends
  }
});

test('a cone has no such view, since its tip would be as bright as a flat top', () => {
  expect(kernel.solid_view(kernel.create_cone([0, 0, 0], 3, 0, 5), 0.1, 20)).toBeNull();
});
