/*
 * Checks `Mesh` and `merge` on shapes small enough to work out by hand: a tetrahedron with legs of
 * 2, 3 and 4 along the axes, and a unit square. Besides the measures, the tests cover the facing
 * of triangles after a transformation, the counting of open sides and the refusal of arrays that
 * don't fit together.
 */
import { expect, test } from 'vitest';
import { Mesh, Plane, Rot } from '../index.ts';
import { merge } from './mesh.ts';

// A mesh that faces outward; the corner at the origin is square.
const tetrahedron = () =>
  new Mesh([0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4], [0, 2, 1, 0, 1, 3, 0, 3, 2, 1, 2, 3]);

test('measures a closed mesh, and tells one that is inside out by its volume', () => {
  const mesh = tetrahedron();
  expect(mesh.length).toBe(4);
  // 2 · 3 · 4 / 6 is 4. The three square faces have areas of 3, 4 and 6, and the slanted one has
  // √61.
  expect(mesh.volume).toBeCloseTo(4, 12);
  expect(mesh.area).toBeCloseTo(3 + 4 + 6 + Math.sqrt(61), 12);
  expect(mesh.isClosed()).toBe(true);
  // Reversing the whole index array also reverses the corners within each triangle, so all of them
  // face inward.
  const turned = new Mesh(mesh.vertices, mesh.triangles.toReversed());
  expect(turned.volume).toBeCloseTo(-4, 12);
});

test('measures a small mesh far from the origin as exactly', () => {
  const far = tetrahedron().translate([1e7, -1e7, 1e7]);
  expect(far.volume).toBeCloseTo(4, 7);
});

test('tells when its arrays were written to', () => {
  // Without any words to mix in, both checksums keep their starting value.
  expect(new Mesh([], [])._fingerprint()).toBe('0:0:2166136261:2166136261');
  const mesh = tetrahedron();
  const before = mesh._fingerprint();
  // Far too small to change a measure, but it changes the stored bits.
  mesh.vertices[4] = 1e-300;
  expect(mesh._fingerprint()).not.toBe(before);
});

const square = [0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0];
// Sides are counted once however many triangles share them: the third triangle on the diagonal
// leaves 4 outer sides, 2 new ones and the diagonal, which makes 7.
for (const [what, vertices, triangles, open] of [
  ['a single triangle', square, [0, 1, 2], 3],
  ['a square in two triangles', square, [0, 1, 2, 0, 2, 3], 4],
  [
    'a square whose triangles repeat their points, off by the last bits',
    [0, 0, 0, 1, 0, 0, 1, 1, 0, 1e-17, 0, 0, 1 - 1e-16, 1, 0, 0, 1, 0],
    [0, 1, 2, 3, 4, 5],
    4,
  ],
  ['a side that three triangles share', [...square, 0, 0, 1], [0, 1, 2, 0, 2, 3, 0, 2, 4], 7],
  ['points apart by more than the rounding', [...square, 1e-8, 0, 0], [0, 1, 2, 4, 2, 3], 6],
] as const) {
  test(`counts ${open} open sides of ${what}`, () => {
    expect(new Mesh(vertices, triangles)._openEdgeCount()).toBe(open);
  });
}

test('faces outward after a mirror, with its normals', () => {
  const plain = tetrahedron();
  const mesh = merge([plain]); // gives it normals
  for (const moved of [
    mesh.mirror(Plane.XZ),
    mesh.scale([-1, 2, 1]),
    mesh.moved(Rot(30, 40, 50)),
  ]) {
    // The scaled mesh has a volume of 8 and the others 4; one left inside out would be negative.
    expect(moved.volume).toBeGreaterThan(3.9);
    const flat = moved.triangleNormals;
    for (const [at, part] of moved.normals!.entries()) {
      // Corner normals take nine numbers per triangle and flat ones three, so entry 13 is compared
      // with entry 4.
      expect(part).toBeCloseTo(flat[Math.floor(at / 9) * 3 + (at % 3)]!, 6);
    }
  }
  expect(plain.mirror(Plane.XZ).normals).toBeNull();
});

test('joins meshes as they lie, all with normals', () => {
  const one = tetrahedron();
  const joined = merge([one, merge([one.translate([1, 0, 0])])]);
  expect(joined.length).toBe(8);
  // Eight triangles with three corners of three numbers each, though `one` itself had no normals.
  expect(joined.normals).toHaveLength(72);
  expect(joined.volume).toBeCloseTo(8, 12);
  expect(merge([]).normals).toHaveLength(0);
});

test('refuses arrays that fit no mesh', () => {
  expect(() => new Mesh([0, 0], [])).toThrow('three numbers for each point');
  expect(() => new Mesh(square, [0, 1, 4])).toThrow('names the point 4, but the mesh has 4');
  expect(() => new Mesh([], []).bbox()).toThrow('an empty mesh has no bounding box');
  // The volume is 0 without asking for the bounding box, which would throw.
  expect(new Mesh([], []).volume).toBe(0);
});
