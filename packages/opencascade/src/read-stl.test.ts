/*
 * Reads each assembly's STL bytes into a solid and checks its volume, then cuts that solid and
 * checks what remains, so the result must also hold up in a boolean operation.
 */
import { expect, test } from 'vitest';
import { makeAssemblies } from '../../openscad/src/geometry/fixtures/assemblies.ts';
import { loadBodyJoiner } from '../../openscad/src/geometry/joined-bodies.ts';
import { combineSolids } from './booleans/combine-solids.ts';
import { measureVolume } from './booleans/measures.ts';
import { startOcct } from './fixtures/start-occt.ts';
import { readStl } from './read-stl.ts';

const oc = await startOcct();
const joiner = await loadBodyJoiner();

test.for(await makeAssemblies())('$name', ({ file, volume, leftVolume }) => {
  const solid = readStl(oc, file, joiner);
  expect(measureVolume(oc, solid).size).toBeCloseTo(volume, 1);
  // Spans x from 0 to 50, so the cut leaves only what lies at negative x.
  const rightSide = new oc.BRepPrimAPI_MakeBox(new oc.gp_Pnt(0, -50, -50), 50, 100, 100).Shape();
  const { shape } = combineSolids(oc, 'cut', solid, [rightSide]);
  expect(measureVolume(oc, shape).size).toBeCloseTo(leftVolume, 1);
});
