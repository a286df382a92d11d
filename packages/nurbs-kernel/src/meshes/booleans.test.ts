/*
 * Cuts a cube of 1.1 out of the corner of one of 3.3, both at the origin, and compares the
 * result's coordinates as doubles.
 */
import { expect, test } from 'vitest';
import { startFarInMemory } from '../../../openscad/src/fixtures/far-memory.ts';
import { enumerations } from '../records.ts';
import { meshBoolean } from './booleans.ts';
import { withCounts } from './data.ts';
import { startManifold } from './manifold.ts';

test('a cut mesh keeps all digits of its points, also beyond 2 GB of memory', async () => {
  const library = await startFarInMemory(startManifold);
  const unitCube = library.Manifold.cube().getMesh();
  const boxOf = (size: number) => ({
    points: Float64Array.from(unitCube.vertProperties, (place) => place * size),
    polygons: withCounts(unitCube.triVerts),
    normals: null,
    faces: new Int32Array(12).fill(-1),
  });
  const { points } = meshBoolean(
    library,
    boxOf(3.3),
    boxOf(1.1),
    enumerations.PolyBooleanOp.DIFFERENCE,
  );
  // The large cube loses one of its 8 corners and gains 7 from the notch: 14 points.
  expect(points).toHaveLength(14 * 3);
  // Single precision holds neither 1.1 nor 3.3, so one rounded coordinate would add another
  // member.
  expect(new Set(points)).toEqual(new Set([0, 1.1, 3.3]));
});
