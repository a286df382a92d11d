/*
 * Fuses a box with a slanted pin and checks that meshing its faces in batches gives exactly the
 * same arrays and face groups as meshing them in one go.
 */
import { expect, test } from 'vitest';
import { startOcct } from './fixtures/start-occt.ts';
import { meshEachFace } from './shape-faces.ts';

test('faces that are meshed in turns are as those that are meshed at once', async () => {
  const oc = await startOcct();
  using box = new oc.BRepPrimAPI_MakeBox(40, 40, 10);
  using axis = new oc.gp_Ax2(new oc.gp_Pnt(20, 20, -1), new oc.gp_Dir(0.2, 0.1, 1));
  using pin = new oc.BRepPrimAPI_MakeCylinder(axis, 8, 30);
  using progress = new oc.Message_ProgressRange();
  using fuse = new oc.BRepAlgoAPI_Fuse(box.Shape(), pin.Shape(), progress);
  using shape = fuse.Shape();

  const tolerances = { linearTolerance: 0.05, angularTolerance: 0.3 };
  const atOnce = meshEachFace(oc, shape, tolerances);
  // With more than eight faces, batches of three take at least three turns, so the joining has
  // offsets to add.
  expect(atOnce.faceGroups.length).toBeGreaterThan(8);
  expect(meshEachFace(oc, shape, tolerances, 3)).toEqual(atOnce);
});
