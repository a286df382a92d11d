/*
 * Checks BrepEvidence on solids that OpenCascade builds within each test, from sizes that let the
 * expected result be worked out by hand. The tests cover which round walls count as holes or pins,
 * distances and containment with several solids, and the edges of loose faces.
 */
import { expect, test } from 'vitest';
import { matchers } from '../matchers/matchers.ts';
import { BrepEvidence } from './brep-evidence.ts';
import { startOpenCascade } from './opencascade.ts';

test('rounded edges are neither holes nor pins', async () => {
  const oc = await startOpenCascade();
  const { BRepPrimAPI_MakeBox, BRepPrimAPI_MakeCylinder, BRepAlgoAPI_Cut } = oc;
  const cylindersOf = (shape: ConstructorParameters<typeof BrepEvidence>[1]) =>
    new BrepEvidence(oc, shape).cylinders.map(({ kind, diameter }) => [kind, diameter]);
  const block = new BRepPrimAPI_MakeBox(20, 20, 5).Shape(); // with a corner in the axis
  // A sector of a pin with radius 4, hence the diameter of 8 below.
  const pin = (angle: number) => new BRepPrimAPI_MakeCylinder(4, 5, angle).Shape();
  const [quarter, half, whole] = [pin(Math.PI / 2), pin(Math.PI), pin(2 * Math.PI)];

  // A quarter leaves 270 degrees open, which is too much for a pin. The half leaves 180, just what
  // a pin may.
  expect(cylindersOf(quarter)).toEqual([]);
  expect(cylindersOf(half)).toEqual([['boss', 8]]);
  expect(cylindersOf(whole)).toEqual([['boss', 8]]);
  // The block takes up a quarter around the axis. Cut by the pin, it keeps a hollow quarter; cut
  // from the pin, it leaves a wall of 270 degrees.
  expect(cylindersOf(new BRepAlgoAPI_Cut(block, whole).Shape())).toEqual([]);
  expect(cylindersOf(new BRepAlgoAPI_Cut(whole, block).Shape())).toEqual([['boss', 8]]);
});

test('what lies within a solid touches it, however many solids the models have', async () => {
  const oc = await startOpenCascade();
  // Reaches from least to least + size on all three axes.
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

  // The small cube fills 54 to 56 inside the block from 50 to 60. The surfaces are 4 apart, so
  // only the solid material makes this 0.
  expect(blocks.distanceTo(modelOf(cube(2, 54)))).toBe(0);
  expect(modelOf(cube(2, 54)).distanceTo(blocks)).toBe(0);
  // The cube at 13 is 3 away from the block that ends at 10, on each axis, hence the root of 27.
  // The cube at 100 is farther off and must not matter.
  expect(blocks.distanceTo(modelOf(cube(2, 100), cube(2, 13)))).toBeCloseTo(Math.sqrt(27));
  expect(blocks.holds([55, 55, 55])).toBe(true);
  // Lies between the two blocks, within their common bounds but in no material.
  expect(blocks.holds([30, 30, 30])).toBe(false);
});

test('a slot is no hole, and lugs in a row have one each', async () => {
  const oc = await startOpenCascade();
  const { BRepPrimAPI_MakeBox, BRepPrimAPI_MakeCylinder, BRepAlgoAPI_Cut, gp_Pnt, gp_Dir } = oc;
  const box = (x: number, y: number, z: number, ...size: [number, number, number]) =>
    new BRepPrimAPI_MakeBox(new gp_Pnt(x, y, z), ...size).Shape();
  const rod = (x: number, length: number) => {
    const axis = new oc.gp_Ax2(new gp_Pnt(x, 10, 0), new gp_Dir(0, 0, 1));
    return new BRepPrimAPI_MakeCylinder(axis, 2.5, length).Shape();
  };
  const cut = (shape: ReturnType<typeof box>, ...tools: ReturnType<typeof box>[]) =>
    tools.reduce((rest, tool) => new BRepAlgoAPI_Cut(rest, tool).Shape(), shape);
  const cylindersOf = (shape: ReturnType<typeof box>) =>
    new BrepEvidence(oc, shape).cylinders.map(({ kind }) => kind);

  const plate = box(0, 0, 0, 40, 20, 30);
  // The box is as wide as the rods, 5, and runs from one axis to the other, so half of each round
  // wall is left.
  const slot = cut(plate, rod(10, 30), rod(30, 30), box(10, 7.5, 0, 20, 5, 30));
  expect(cylindersOf(slot)).toEqual([]);
  const problemOf = async (shape: ReturnType<typeof box>) => {
    const { judge } = matchers.toHaveCylinder;
    const expected = { diameter: 5, kind: 'hole' } as const;
    return (await judge(new BrepEvidence(oc, shape), expected, [])).diagnostic?.message;
  };
  expect(await problemOf(slot)).toMatch(/goes round by half or less\.$/);
  // A hole of 4 mm that stays clear of the slot, for the message to name.
  const axis = new oc.gp_Ax2(new gp_Pnt(5, 4, 0), new gp_Dir(0, 0, 1));
  const drilled = cut(slot, new BRepPrimAPI_MakeCylinder(axis, 2, 30).Shape());
  expect(await problemOf(drilled)).toMatch(/by half or less\. The nearest whole hole has 4 mm\.$/);
  // Takes away the heights from 10 to 20. Each rod then pierces two lugs, whose walls share an
  // axis but don't meet: four holes.
  const fork = cut(plate, box(0, 0, 10, 40, 20, 10), rod(10, 30), rod(30, 30));
  expect(cylindersOf(fork)).toEqual(['hole', 'hole', 'hole', 'hole']);
  // A blind hole, 12 deep in a plate of 30. The notch ends at y = 1, well before the hole's wall
  // at 7.5.
  expect(cylindersOf(cut(plate, rod(10, 12), box(0, 0, 0, 10, 1, 1)))).toEqual(['hole']);
});

test('a surface beside a solid is open', async () => {
  const oc = await startOpenCascade();
  const cube = new oc.BRepPrimAPI_MakeBox(10, 10, 10).Shape();
  const faces = new oc.TopExp_Explorer(new oc.BRepPrimAPI_MakeBox(5, 5, 5).Shape(), 'TopAbs_FACE');
  const builder = new oc.TopoDS_Builder();
  const compound = new oc.TopoDS_Compound();
  builder.MakeCompound(compound);
  builder.Add(compound, cube);
  // The faces of a solid aren't looked at, so the cube alone has no open edges.
  expect(new BrepEvidence(oc, compound).openEdges).toBe(0);
  // Adds five of the six faces. The four edges around the sixth are used once, the other eight
  // twice.
  for (let count = 0; count < 5; count += 1, faces.Next()) builder.Add(compound, faces.Current());
  expect(new BrepEvidence(oc, compound).openEdges).toBe(4); // of an open box
});
