/*
 * Checks that each face keeps its place among the groups of triangles when one face gets none. Two
 * balls with an endless plane between them are meshed as one compound, and the side on which each
 * group begins shows whose triangles it holds.
 */
import assert from 'node:assert/strict';
import { builtInOcctBuild, initOcct, toMeshTolerances } from '@zorlen/opencascade';
import { test } from 'vitest';
import { compoundOf } from '../bodies/native-shapes.ts';
import { Prototype } from '../bodies/prototype.ts';
import { meshFaces } from './mesh-faces.ts';

const ignore = () => undefined;
const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });

test('a face that cannot be meshed leaves the others their numbers', () => {
  using stack = new DisposableStack();
  const balls = [-5, 5].map((x) => {
    const centre = stack.use(new oc.gp_Pnt(x, 0, 0));
    return stack.use(stack.use(new oc.BRepPrimAPI_MakeSphere(centre, 1)).Shape());
  });
  const origin = stack.use(new oc.gp_Pnt(0, 0, 0));
  const up = stack.use(new oc.gp_Dir(0, 0, 1));
  const plane = stack.use(new oc.gp_Pln(origin, up));
  const endless = stack.use(stack.use(new oc.BRepBuilderAPI_MakeFace(plane)).Face());
  const prototype = new Prototype(oc, compoundOf(oc, [balls[0]!, endless, balls[1]!]));
  const tolerances = toMeshTolerances({ linearTolerance: 0.1, angularTolerance: 15 });
  const { faceGroups, triangles, vertices } = meshFaces(prototype, tolerances);
  // The balls reach from x = -6 to -4 and from 4 to 6, so the sign of one vertex's x tells them
  // apart. The plane's empty group has no vertex to look up and counts as 0.
  const sides = faceGroups.map(({ start, count }) =>
    count > 0 ? Math.sign(vertices[3 * triangles[start]!]!) : 0,
  );
  assert.deepEqual(sides, [-1, 0, 1]);
  prototype.release();
});
