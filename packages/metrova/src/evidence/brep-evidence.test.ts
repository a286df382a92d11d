import { expect, test } from 'vitest';
import { BrepEvidence } from './brep-evidence.ts';
import { startOpenCascade } from './opencascade.ts';

test('rounded edges are neither holes nor pins', async () => {
  const oc = await startOpenCascade();
  const { BRepPrimAPI_MakeBox, BRepPrimAPI_MakeCylinder, BRepAlgoAPI_Cut } = oc;
  const cylindersOf = (shape: ConstructorParameters<typeof BrepEvidence>[1]) =>
    new BrepEvidence(oc, shape).cylinders.map(({ kind, diameter }) => [kind, diameter]);
  const block = new BRepPrimAPI_MakeBox(20, 20, 5).Shape(); // with a corner in the axis
  const pin = (angle: number) => new BRepPrimAPI_MakeCylinder(4, 5, angle).Shape();
  const [quarter, half, whole] = [pin(Math.PI / 2), pin(Math.PI), pin(2 * Math.PI)];

  expect(cylindersOf(quarter)).toEqual([]);
  expect(cylindersOf(half)).toEqual([['boss', 8]]);
  expect(cylindersOf(whole)).toEqual([['boss', 8]]);
  expect(cylindersOf(new BRepAlgoAPI_Cut(block, whole).Shape())).toEqual([]);
  expect(cylindersOf(new BRepAlgoAPI_Cut(whole, block).Shape())).toEqual([['boss', 8]]);
});
