import { combineSolids } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { startOcct } from '../../fixtures/start-occt.ts';
import { makeCompound } from '../native-values.ts';
import { meshSolid } from './solid-mesh.ts';

const { oc } = await startOcct();

const trace = -3e-16; // turned bodies and the ends of circles have it where 0 is meant
const box = (x: number, height: number) =>
  new oc.BRepPrimAPI_MakeBox(new oc.gp_Pnt(x, trace, 0), new oc.gp_Pnt(x + 10, 10, height)).Shape();
const joined = (height: number) => combineSolids(oc, 'fuse', box(0, 10), [box(10, height)]).shape;

// Where the line between them ended, edges of both go on from each other.
test.for([
  {
    what: 'joined blocks have no line where they are level',
    shape: joined(10),
    segments: 12 + 4,
  },
  { what: 'a step has its line', shape: joined(5), segments: 18 + 2 },
  {
    what: 'blocks that only touch have theirs',
    shape: makeCompound(oc, [box(0, 10), box(10, 10)]),
    segments: 24,
  },
])('$what', ({ shape, segments }) => {
  const { lines } = meshSolid(oc, shape, { linearTolerance: 0.1, angularTolerance: 0.5 });
  expect(lines.length / 6).toBe(segments);
});
