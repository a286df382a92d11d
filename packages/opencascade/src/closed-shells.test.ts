/*
 * Splits small triangle meshes into closed shells and turns each shell into a solid, because a
 * volume that is known beforehand shows whether the right triangles came together.
 */
import { expect, test } from 'vitest';
import { measureVolume } from './booleans/measures.ts';
import { makeClosedShells } from './closed-shells.ts';
import { startOcct } from './fixtures/start-occt.ts';

const tetrahedron = (corners: readonly number[]) =>
  [0, 2, 1, 0, 1, 3, 1, 2, 3, 0, 3, 2].map((at) => corners[at]!);

test('bodies that touch in a corner are shells of their own', async () => {
  const oc = await startOcct();
  using scope = new DisposableStack();
  // Seven corners, of which both bodies use the first. Legs of 6 enclose 6 · 6 · 6 / 6 = 36, and
  // legs of 3 enclose 27 / 6 = 4.5.
  const positions = [0, 0, 0, 6, 0, 0, 0, 6, 0, 0, 0, 6, -3, 0, 0, 0, -3, 0, 0, 0, 3];
  const triangles = [...tetrahedron([0, 1, 2, 3]), ...tetrahedron([0, 4, 5, 6])];
  const surface = {
    positions: new Float32Array(positions),
    triangles: new Uint32Array(triangles),
  };
  const volumes = makeClosedShells(oc, surface, scope)?.map((shell) => {
    expect(oc.BRep_Tool.IsClosed(shell)).toBe(true);
    using maker = new oc.BRepBuilderAPI_MakeSolid(shell);
    using solid = maker.Solid();
    return measureVolume(oc, solid).size;
  });
  expect(volumes).toEqual([expect.closeTo(36), expect.closeTo(4.5)]);

  // Index 11 is the z of corner 3. One flat body makes the whole result undefined, although the
  // other body is unchanged.
  surface.positions[11] = 1e-7; // the tip of the first one lies on its base
  expect(makeClosedShells(oc, surface, scope)).toBeUndefined();
});

test('triangles too thin for a face are left out', async () => {
  const oc = await startOcct();
  using scope = new DisposableStack();
  // Corner 4 lies 1e-7 above the middle of the edge from corner 0 to 1, which makes triangle 0, 1,
  // 4 a sliver.
  const positions = new Float32Array([0, 0, 0, 6, 0, 0, 0, 6, 0, 0, 0, 6, 3, 0, 1e-7]);
  const triangles = new Uint32Array([0, 2, 1, 0, 1, 4, 0, 4, 3, 4, 1, 3, 1, 2, 3, 0, 3, 2]);
  const [shell] = makeClosedShells(oc, { positions, triangles }, scope)!;
  using maker = new oc.BRepBuilderAPI_MakeSolid(shell!);
  using solid = maker.Solid();
  expect(measureVolume(oc, solid).size).toBeCloseTo(36);
});
