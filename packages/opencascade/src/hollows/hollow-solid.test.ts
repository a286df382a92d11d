/*
 * Hollows boxes, grooved blocks and random castings, and measures what comes out, since
 * OpenCascade may give back a wrong solid without telling. Openings are chosen by where the centre
 * of a face lies. Simple solids are compared with volumes worked out by hand, random ones with
 * sample places on their walls and with the volume before.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { expect, test } from 'vitest';
import { combineSolids } from '../booleans/combine-solids.ts';
import { measureArea, measureVolume } from '../booleans/measures.ts';
import { listDistinctFaces } from '../distinct-faces.ts';
import { buildSolid } from '../fixtures/build-casting.ts';
import { measureMesh } from '../fixtures/measure-mesh.ts';
import { createCasting } from '../fixtures/random-castings.ts';
import { startOcct } from '../fixtures/start-occt.ts';
import { findWrongPlaces } from '../fixtures/wall-places.ts';
import { extractShapeFaces } from '../shape-faces.ts';
import { hollowSolid } from './hollow-solid.ts';

const oc = await startOcct();

/** A block on the ground, around the z axis. */
const block = (length: number, width: number, height: number, ground = 0) =>
  new oc.BRepPrimAPI_MakeBox(
    new oc.gp_Pnt(-length / 2, -width / 2, ground),
    new oc.gp_Pnt(length / 2, width / 2, ground + height),
  ).Shape();

/**
 * A face counts as a whole by its centre: the sides of a box 20 high have theirs at z = 10, the
 * bottom at z = 0.
 */
function openingsOf(solid: TopoDS_Shape, isOpen: (x: number, y: number, z: number) => boolean) {
  return listDistinctFaces(oc, solid).filter((face) => isOpen(...measureArea(oc, face).center));
}

/** The corners of all triangles one after the other. */
function cornersOf(shape: TopoDS_Shape): number[] {
  // Triangles hold vertex indices and vertices hold coordinates, so vertex 2 stands for the
  // numbers 6 to 8.
  const tolerances = { linearTolerance: 0.01, angularTolerance: 0.2 };
  const { vertices, triangles } = extractShapeFaces(oc, shape, tolerances);
  return Array.from(triangles).flatMap((vertex) => [
    ...vertices.subarray(3 * vertex, 3 * vertex + 3),
  ]);
}

// The box holds 40 * 30 * 20 = 24,000, less the inside. Each wall takes 2 from a dimension: open
// below, 40 and 30 lose two walls and 20 loses one, which gives 36 * 26 * 18. With the right side
// open too, the length is 38. Open on all four sides, two plates of 40 * 30 * 2 stay, together
// 4800.
test.for<[string, (x: number, y: number, z: number) => boolean, number]>([
  ['below', (_x, _y, z) => z < 0.1, 24_000 - 36 * 26 * 18],
  ['below and at the right', (x, _y, z) => z < 0.1 || x > 19.9, 24_000 - 38 * 26 * 18],
  ['on all four sides', (_x, _y, z) => Math.abs(z - 10) < 9, 4800],
  ['nowhere', () => false, 24_000 - 36 * 26 * 16],
])('a box that is open %s has walls elsewhere', ([, isOpen, volume]) => {
  const solid = block(40, 30, 20);
  const hollow = hollowSolid(oc, { solid, openings: openingsOf(solid, isOpen), thickness: 2 })!;
  expect(measureMesh(oc, hollow.shape)).toEqual({
    volume: expect.closeTo(volume),
    openEdgeCount: 0,
  });
});

// By itself, OpenCascade gives the first one back solid, and only one side of the second one hollow.
test.for([
  ['side', 10, 16, 9854.5],
  ['top', 3, 10, 7886.5],
] as const)('the wall of a round groove may touch that of the %s', ([, y, height, volume]) => {
  // The groove has a radius of 4, and its wall reaches 6 from the axis. From y = 10 that is 16,
  // where the wall of the side at 18 begins; from z = 2 it is 8, where the wall under a top at 10
  // begins.
  const axis = new oc.gp_Ax2(new oc.gp_Pnt(-50, y, 2), new oc.gp_Dir(1, 0, 0));
  const rod = new oc.BRepPrimAPI_MakeCylinder(axis, 4, 100).Shape();
  const whole = block(50, 36, height);
  const { shape: solid } = combineSolids(oc, 'cut', whole, [rod], { simplify: true });
  const openings = openingsOf(solid, (_x, _y, z) => z < 0.1);
  const hollow = hollowSolid(oc, { solid, openings, thickness: 2, isQuick: true })!;
  // Where walls touch, they are made some thousandths of a millimetre thicker.
  expect(measureVolume(oc, hollow.shape).size).toBeCloseTo(volume, -2);
});

test('a wall that is thicker than the solid is refused', () => {
  // Two walls of 16 don't fit into a width of 30, so both the quick way and the slower ones have
  // to give up.
  const solid = block(40, 30, 20);
  const openings = openingsOf(solid, (_x, _y, z) => z < 0.1);
  expect(hollowSolid(oc, { solid, openings, thickness: 16, isQuick: true })).toBeUndefined();
});

// By itself, OpenCascade gives most of these back solid, or with a hole in place of a wall. SEEDS=1-500 tries more.
test.for(trialSeeds(1, 4, 33, 79))('a random casting has its walls (seed %i)', (seed, { skip }) => {
  const casting = createCasting(createRandom(seed));
  const { wall: thickness } = casting;
  if (!thickness) return skip();
  const solid = buildSolid(oc, casting);
  const openings = openingsOf(solid, (_x, _y, z) => Math.abs(z) < 1e-6);
  const hollow = hollowSolid(oc, { solid, openings, thickness, isQuick: true });
  // Giving nothing is a permitted answer, while a wrong solid is not, so only solids that come
  // back are judged.
  if (!hollow) return skip('A wall may not fit.');
  const places = { solid: cornersOf(solid), hollow: cornersOf(hollow.shape) };
  // A fresh generator from the same seed tries the same places each time, so a failing seed can be
  // repeated.
  expect(findWrongPlaces(createRandom(seed), thickness, places)).toEqual([]);
  // No open edges means the mesh is closed. The volume must also have shrunk, which catches a
  // casting that comes back solid.
  expect(measureMesh(oc, hollow.shape).openEdgeCount).toBe(0);
  expect(measureVolume(oc, hollow.shape).size).toBeLessThan(measureVolume(oc, solid).size);
});
