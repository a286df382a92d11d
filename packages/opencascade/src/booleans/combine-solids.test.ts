import { expect, test } from 'vitest';
import { startOcct } from '../fixtures/start-occt.ts';
import { combineSolids } from './combine-solids.ts';
import { measureVolume } from './measures.ts';

test('a solid that is inside out has all that lies around it', async () => {
  const oc = await startOcct();
  const box = new oc.BRepPrimAPI_MakeBox(20, 20, 10).Shape();
  const beside = new oc.gp_Ax2(new oc.gp_Pnt(-15, 10, 13), new oc.gp_Dir(1, 0, 0));
  const rod = new oc.BRepPrimAPI_MakeCylinder(beside, 3, 50).Shape(); // it touches the box along a line
  const allButRod = rod.Reversed();
  const volumeOf = (kind: 'common' | 'cut') =>
    measureVolume(oc, combineSolids(oc, kind, box, [allButRod]).shape).size;
  expect(volumeOf('common')).toBeCloseTo(4000);
  expect(volumeOf('cut')).toBe(0);
});
