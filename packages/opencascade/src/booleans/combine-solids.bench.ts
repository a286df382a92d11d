// Aim: looking whether results are right adds less than a tenth to what a model takes until it is seen. Bores take no
// longer. Of the second plate's operations it is 18 %, since each post measures the volume of all that is there already.
import { fastestOf } from '@zorlen/core/testing';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { startOcct } from '../fixtures/start-occt.ts';
import { combineSolids } from './combine-solids.ts';
import { runBoolean } from './steps.ts';

const oc = await startOcct();
const plate = new oc.BRepPrimAPI_MakeBox(210, 110, 10).Shape();

const rod = (index: number, from: number, height: number) => {
  const place = new oc.gp_Pnt(10 * (index % 20) + 10, 10 * Math.floor(index / 20) + 10, from);
  const axis = new oc.gp_Ax2(place, new oc.gp_Dir(0, 0, 1));
  return new oc.BRepPrimAPI_MakeCylinder(axis, 3, height).Shape();
};

type Operation = readonly [kind: 'fuse' | 'cut', tool: TopoDS_Shape];

const models: Record<string, readonly Operation[]> = {
  '200 bores': Array.from({ length: 200 }, (_, index) => ['cut', rod(index, -5, 20)]),
  '50 pockets and 50 posts': Array.from({ length: 100 }, (_, index) =>
    index % 2 === 0 ? ['cut', rod(index, 5, 20)] : ['fuse', rod(index, 5, 20)],
  ),
};

for (const [name, operations] of Object.entries(models)) {
  const [plain, looking] = await fastestOf(
    () =>
      operations.reduce((part, [kind, tool]) => {
        const step = runBoolean(oc, kind, part, [tool]);
        return step.simplify();
      }, plate),
    () =>
      operations.reduce(
        (part, [kind, tool]) => combineSolids(oc, kind, part, [tool], { simplify: true }).shape,
        plate,
      ),
  );
  const share = (looking! / plain! - 1) * 100;
  console.log(
    `${name}: ${plain!.toFixed(0)} ms, ${looking!.toFixed(0)} ms with a look at the results (${share.toFixed(0)} %)`,
  );
}
