/*
 * Measures cubes at known places with a real OpenCascade build, and checks that the reported
 * distance is also the gap between the two reported points. The build has to be awaited first,
 * because the table makes its shapes while the module loads.
 */
import type { TopoDS_Shape } from '@bitbybit-dev/occt/bitbybit-dev-occt/bitbybit-dev-occt.js';
import { startSecondOcctBuild } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { findClosestPoints } from './closest-points.ts';

const oc = await startSecondOcctBuild();

/** A cube whose least corner is there. */
function cubeAt(size: number, x: number, y: number, z: number): TopoDS_Shape {
  const place = new oc.gp_Trsf_1();
  place.SetTranslation_1(new oc.gp_Vec_4(x, y, z));
  const cube = new oc.BRepPrimAPI_MakeBox_2(size, size, size).Shape();
  // The cube is built at the origin and then given a location, so the rows also cover shapes that
  // carry one.
  return cube.Moved(new oc.TopLoc_Location_2(place), false);
}

function together(...shapes: TopoDS_Shape[]): TopoDS_Shape {
  const builder = new oc.BRep_Builder();
  const compound = new oc.TopoDS_Compound();
  builder.MakeCompound(compound);
  for (const shape of shapes) builder.Add(compound, shape);
  return compound;
}

// The first cube ends at x = -3 and the second starts at 3, which gives 6. Across the corner, (10,
// 10, 10) to (12, 13, 16) is the root of 4 + 9 + 36, so 7.
test.each([
  ['side by side', cubeAt(20, -23, -10, 0), cubeAt(20, 3, -10, 5), 6],
  ['across a corner', cubeAt(10, 0, 0, 0), cubeAt(10, 12, 13, 16), 7],
  ['one within the other', cubeAt(20, 0, 0, 0), cubeAt(4, 8, 8, 8), 0],
  [
    'one within a part of several solids',
    together(cubeAt(20, 0, 0, 0), cubeAt(20, 50, 0, 0)),
    cubeAt(4, 58, 8, 8),
    0,
  ],
  [
    'the nearer one of several solids',
    together(cubeAt(10, 0, 0, 0), cubeAt(10, 30, 0, 5)),
    together(cubeAt(10, 43, 0, 7), cubeAt(10, 90, 0, 0)),
    3,
  ],
])('measures cubes: %s', (_, one, other, distance) => {
  const closest = findClosestPoints(oc, one, other)!;
  expect(closest.distance).toBeCloseTo(distance, 6);
  const [from, to] = closest.points;
  expect(from.Distance(to)).toBeCloseTo(distance, 6);
});
