/*
 * Meshes real library shapes and checks which of them are reported as broken, and in what order.
 * Hollow, self-touching, merged and sheet shapes must pass in silence.
 */
import * as library from '@zorlen/kestrelio';
import { k } from '@zorlen/kestrelio/host';
import { expect, test } from 'vitest';
import { findBrokenParts } from './broken-parts.ts';
import { joinFaceMeshes, toFaceMesh } from './geometry.ts';

const { Box, Cylinder, Part, Sphere } = library;
const box = () => Box(10, 10, 10);

test('solids with gaps or turned inside out are told, and none that only touch themselves', () => {
  // A box without its first face, wrapped as a Part again so that it is still taken for a solid.
  const withoutLid = Part._wrap(k.copy_faces(k.brep_faces(box()._brep).slice(1)));
  const parts = {
    whole: box().cut(Cylinder(2, 10)).fillet(box().edges().slice(0, 1), 1),
    hollow: box().cut(Sphere(3)),
    touching: box().fuse(box().translate([10, 10, 0])),
    merged: box().merge(box().translate([5, 0, 0])),
    sheet: box().faces().top().one().toShell(),
    open: withoutLid,
    inverted: box(),
  };
  const shapes = Object.entries(parts).map(([name, shape]) => ({ name, shape }));
  const geometries = shapes.map(({ name, shape }) => {
    const meshes = library.faceMeshes(shape, 0.1, 15);
    const faces = toFaceMesh(meshes, joinFaceMeshes(meshes));
    // Reversing the flat list of indices turns each triangle round: 0, 1, 2 becomes 2, 1, 0. The
    // surface stays closed but looks inwards, which gives a negative volume.
    const triangles = name === 'inverted' ? faces.triangles.toReversed() : faces.triangles;
    return { name, faces: { ...faces, triangles } };
  });
  expect(findBrokenParts(library, shapes, geometries).map(({ message }) => message)).toEqual([
    expect.stringContaining('The shape "open" is broken: some of its faces miss'),
    expect.stringContaining('The shape "inverted" is broken'),
  ]);
});
