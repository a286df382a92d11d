/*
 * Checks how triangles become shells, by building small tetrahedra and comparing the volumes or
 * the closedness of the results with values known beforehand. Native objects that the tests make
 * go with their scopes.
 */
import { expect, test } from 'vitest';
import { measureVolume } from './booleans/measures.ts';
import { makeShells } from './surface-shells.ts';
import { startOcct } from './fixtures/start-occt.ts';

/**
 * Each of the six edges is run along once in either direction, as neighbours in a shell must.
 */
const tetrahedron = (corners: readonly number[]) =>
  [0, 2, 1, 0, 1, 3, 1, 2, 3, 0, 3, 2].map((at) => corners[at]!);

test('bodies that touch in a corner are shells of their own', async () => {
  const oc = await startOcct();
  using scope = new DisposableStack();
  // Corner 0 belongs to both bodies. Their legs are 6 and 3 long, so the volumes are 6³ / 6 = 36
  // and 3³ / 6 = 4.5.
  const positions = [0, 0, 0, 6, 0, 0, 0, 6, 0, 0, 0, 6, -3, 0, 0, 0, -3, 0, 0, 0, 3];
  const triangles = [...tetrahedron([0, 1, 2, 3]), ...tetrahedron([0, 4, 5, 6])];
  const surface = {
    positions: new Float32Array(positions),
    triangles: new Uint32Array(triangles),
  };
  const volumes = makeShells(oc, surface, scope)?.map((shell) => {
    expect(oc.BRep_Tool.IsClosed(shell)).toBe(true);
    using maker = new oc.BRepBuilderAPI_MakeSolid(shell);
    using solid = maker.Solid();
    return measureVolume(oc, solid).size;
  });
  expect(volumes).toEqual([expect.closeTo(36), expect.closeTo(4.5)]);

  // Index 11 is the z of corner 3. Triangles 0, 1, 3 and 0, 3, 2 are now about 1e-7 high, below
  // the least height of 1e-5.
  surface.positions[11] = 1e-7; // the tip of the first one lies on its base
  expect(makeShells(oc, surface, scope)).toBeUndefined();
});

test('triangles too thin for a face are left out', async () => {
  const oc = await startOcct();
  using scope = new DisposableStack();
  // Corner 4 lies 1e-7 above the middle of edge 0-1, which makes 0, 1, 4 the sliver.
  const positions = new Float32Array([0, 0, 0, 6, 0, 0, 0, 6, 0, 0, 0, 6, 3, 0, 1e-7]);
  const triangles = new Uint32Array([0, 2, 1, 0, 1, 4, 0, 4, 3, 4, 1, 3, 1, 2, 3, 0, 3, 2]);
  const [shell] = makeShells(oc, { positions, triangles }, scope)!;
  using maker = new oc.BRepBuilderAPI_MakeSolid(shell!);
  using solid = maker.Solid();
  expect(measureVolume(oc, solid).size).toBeCloseTo(36);
});

test('faces that enclose nothing are an open shell, without a loose one beside them', async () => {
  const oc = await startOcct();
  using scope = new DisposableStack();
  const positions = new Float32Array([0, 0, 0, 6, 0, 0, 0, 6, 0, 0, 0, 6, 9, 0, 0, 9, 6, 0]);
  // `slice(3)` drops the base, which opens the body. The added triangle shares corner 1 but no
  // edge, so it joins no shell.
  const triangles = new Uint32Array([...tetrahedron([0, 1, 2, 3]).slice(3), 1, 4, 5]);
  const shells = makeShells(oc, { positions, triangles }, scope)!;
  expect(shells.map((shell) => shell.Closed())).toEqual([false]);
});
