/*
 * Compares boxes computed from exact surfaces with sizes known from geometry and with
 * OpenCascade's own optimal box. The first test meshes single primitives and hands the vertices to
 * `exactBoundsOf`, which answers only where the mesh falls short. The second builds compounds of
 * turned parts without meshing them and checks `trueBoundsOf` against one call for the whole
 * compound.
 */
import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { exactBoundsOf, trueBoundsOf } from './exact-bounds.ts';
import { startOcct } from './fixtures/start-occt.ts';
import type { OpenCascadeInstance } from './instance.ts';
import { extractShapeFaces } from './shape-faces.ts';

const coarse = { linearTolerance: 1, angularTolerance: 0.5 };

// Sizes follow from the arguments: the ring spans 2 · (35 + 10) = 90 and is 2 · 10 = 20 high. The
// half cylinder keeps its full width of 90 but only one radius, 45, in y. Undefined means that the
// box of the mesh will do.
test.each<[string, (oc: OpenCascadeInstance) => { Shape(): unknown }, number[] | undefined]>([
  ['cylinder', (oc) => new oc.BRepPrimAPI_MakeCylinder(45, 30), [90, 90, 30]],
  ['half cylinder', (oc) => new oc.BRepPrimAPI_MakeCylinder(45, 30, Math.PI), [90, 45, 30]],
  ['ball', (oc) => new oc.BRepPrimAPI_MakeSphere(7), [14, 14, 14]],
  ['ring', (oc) => new oc.BRepPrimAPI_MakeTorus(35, 10), [90, 90, 20]],
  ['box, whose mesh is exact', (oc) => new oc.BRepPrimAPI_MakeBox(1, 2, 3), undefined],
])('measures a %s by its surfaces', async (_, make, size) => {
  const oc = await startOcct();
  const shape = make(oc).Shape() as Parameters<typeof exactBoundsOf>[1];
  const { vertices } = extractShapeFaces(oc, shape, coarse);
  const bounds = exactBoundsOf(oc, shape, vertices);
  const measured = bounds?.max.map((most, axis) => Number((most - bounds.min[axis]!).toFixed(6)));
  expect(measured).toEqual(size);
});

test('measures turned parts, edges and points as OpenCascade does all at once', async () => {
  const oc = await startOcct();
  const draw = createRandom(3);
  using arc = new oc.gp_Circ(new oc.gp_Ax2(), 9);
  // The bare edge and the bare vertex belong to no face, so `trueBoundsOf` finds them only in its
  // later passes over edges and vertices.
  const shapes = [
    new oc.BRepPrimAPI_MakeTorus(8, 3).Shape(),
    new oc.BRepPrimAPI_MakeCylinder(5, 12).Shape(),
    new oc.BRepPrimAPI_MakeSphere(6).Shape(),
    new oc.BRepBuilderAPI_MakeEdge(arc, 0, 2).Shape(),
    new oc.BRepBuilderAPI_MakeVertex(new oc.gp_Pnt(15, 1, 2)).Shape(),
  ];
  for (let round = 0; round < 12; round += 1) {
    const assembly = new oc.TopoDS_Compound();
    const builder = new oc.TopoDS_Builder();
    builder.MakeCompound(assembly);
    for (let count = 0; count < 1 + (round % 5); count += 1) {
      // The z of 1 keeps the axis valid when both draws give 4, as a direction can't have zero
      // length.
      const axis = new oc.gp_Dir(draw(9) - 4, draw(9) - 4, 1);
      const turn = new oc.gp_Trsf();
      turn.SetRotation(new oc.gp_Ax1(new oc.gp_Pnt(draw(20), draw(20), 0), axis), draw(6));
      builder.Add(assembly, shapes[draw(5)]!.Moved(new oc.TopLoc_Location(turn), false));
    }
    const box = new oc.Bnd_Box();
    oc.BRepBndLib.AddOptimal(assembly, box, false, false);
    const { min, max } = trueBoundsOf(oc, assembly);
    const expected = [box.GetXMin(), box.GetYMin(), box.GetZMin()];
    expected.push(box.GetXMax(), box.GetYMax(), box.GetZMax());
    const misses = [...min, ...max].map((end, at) => Math.abs(end - expected[at]!));
    // Parts that reach up to 1e-6 further are skipped on purpose, so the limit has to be above
    // that.
    expect(Math.max(...misses)).toBeLessThan(2e-6);
  }
});
