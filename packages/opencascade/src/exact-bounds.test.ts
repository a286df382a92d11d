import { expect, test } from 'vitest';
import { exactBoundsOf } from './exact-bounds.ts';
import { startOcct } from './fixtures/start-occt.ts';
import type { OpenCascadeInstance } from './instance.ts';
import { extractShapeFaces } from './shape-faces.ts';

const coarse = { linearTolerance: 1, angularTolerance: 0.5 };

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
