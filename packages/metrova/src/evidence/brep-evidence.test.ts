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

test('what lies within a solid touches it, however many solids the models have', async () => {
  const oc = await startOpenCascade();
  const cube = (size: number, least: number) => {
    const corner = new oc.gp_Pnt(least, least, least);
    return new oc.BRepPrimAPI_MakeBox(corner, size, size, size).Shape();
  };
  const modelOf = (...solids: ReturnType<typeof cube>[]) => {
    const builder = new oc.TopoDS_Builder();
    const compound = new oc.TopoDS_Compound();
    builder.MakeCompound(compound);
    for (const solid of solids) builder.Add(compound, solid);
    return new BrepEvidence(oc, compound);
  };
  const blocks = modelOf(cube(10, 0), cube(10, 50));

  expect(blocks.distanceTo(modelOf(cube(2, 54)))).toBe(0);
  expect(modelOf(cube(2, 54)).distanceTo(blocks)).toBe(0);
  expect(blocks.distanceTo(modelOf(cube(2, 100), cube(2, 13)))).toBeCloseTo(Math.sqrt(27));
  expect(blocks.holds([55, 55, 55])).toBe(true);
  expect(blocks.holds([30, 30, 30])).toBe(false);
});
