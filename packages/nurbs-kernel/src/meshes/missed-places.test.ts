/*
 * Tears a cylinder's mesh by shortening the group of its first face, then checks that the areas
 * are refused for that face alone.
 */
import assert from 'node:assert/strict';
import {
  builtInOcctBuild,
  extractShapeFaces,
  initOcct,
  toMeshTolerances,
} from '@zorlen/opencascade';
import { test } from 'vitest';
import { Prototype } from '../bodies/prototype.ts';
import { checkAreas } from './missed-places.ts';

const ignore = () => undefined;
const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });

test('a mesh that leaves out a third of a face, or all of it, is refused', () => {
  using cylinder = new oc.BRepPrimAPI_MakeCylinder(5, 10);
  const { data, shape } = new Prototype(oc, cylinder.Shape());
  const tolerances = toMeshTolerances({ linearTolerance: 0.1, angularTolerance: 15 });
  const mesh = extractShapeFaces(oc, shape, tolerances);
  // The whole mesh has to pass first, so that a later refusal can only come from the tear.
  checkAreas(data, mesh, data.faces.keys());
  const [side, ...ends] = mesh.faceGroups;
  for (const left of [2 / 3, 0]) {
    // A group counts corners, so the cut is rounded to whole triangles: of 20 triangles two thirds
    // are 13, or 39 corners.
    const torn = { ...side!, count: 3 * Math.round((side!.count / 3) * left) };
    const tornMesh = { ...mesh, faceGroups: [torn, ...ends] };
    assert.throws(() => checkAreas(data, tornMesh, [0]), /the mesh leaves out much of face 0/);
    checkAreas(data, tornMesh, [1, 2]);
  }
});
