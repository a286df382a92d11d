/*
 * Checks that `readStep` puts the parts of random assemblies where the importer puts them, and
 * that copies share their meshes. Both readers get the same bytes and settings. Each mesh is
 * reduced to a box, written as six whole numbers, and the boxes are then matched regardless of
 * their order.
 */
import { trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { writeRandomAssembly } from './fixtures/random-assembly.ts';
import { loadOcctBackend, type MeshSettings, type OcctMesh } from './load-occt-backend.ts';
import { readStep } from './read-step.ts';

const mesh: MeshSettings = {
  linearUnit: 'millimeter',
  linearDeflectionType: 'absolute_value',
  linearDeflection: 0.01,
  angularDeflection: 0.2,
};

/**
 * Rows of four numbers, the shift last. This one leaves points where they are, for meshes that
 * have no placement.
 */
const HOME = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0];

/** The box around a part, in tenths of a millimetre. */
function boxOf({ attributes, placement = HOME }: OcctMesh): string {
  const { array: places } = attributes.position;
  // Each row of the placement yields one coordinate of the moved points, so the box is that of the
  // part in the assembly.
  const ends = [0, 4, 8].flatMap((row) => {
    const [a, b, c, shift] = placement.slice(row, row + 4) as [number, number, number, number];
    let [least, most] = [Infinity, -Infinity];
    for (let at = 0; at < places.length; at += 3) {
      const value = a * places[at]! + b * places[at + 1]! + c * places[at + 2]! + shift;
      least = Math.min(least, value);
      most = Math.max(most, value);
    }
    return [least, most];
  });
  return ends.map((end) => Math.round(end * 10)).join(' ');
}

test.each(trialSeeds(3, 8))(
  'each copy in random assembly %i stands where another reader puts it',
  async (seed) => {
    const bytes = writeRandomAssembly(seed);
    const result = await readStep(bytes, { mesh });
    const other = (await loadOcctBackend()).ReadStepFile(bytes, mesh);
    if (!other.success) throw new Error('The other reader refuses the file.');
    const boxes = result!.model.meshes.map(boxOf);
    const unmatched = other.meshes
      .map(boxOf)
      .filter((box) => !boxes.some((one) => isNear(one, box)));
    expect([boxes.length, unmatched]).toEqual([other.meshes.length, []]);
    // A set tells arrays apart by identity, not content: of 30 meshes, fewer than 15 may have an
    // index array of their own.
    expect(new Set(result!.model.meshes.map(({ index }) => index)).size).toBeLessThan(
      boxes.length / 2,
    );
  },
);

/**
 * Allows a difference of one tenth, since rounding can part close values: 1.249 becomes 12 and
 * 1.251 becomes 13.
 */
function isNear(one: string, other: string): boolean {
  const ends = other.split(' ').map(Number);
  return one.split(' ').every((end, at) => Math.abs(Number(end) - ends[at]!) <= 1);
}
