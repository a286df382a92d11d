/*
 * Converts model files whose parts are placed by known matrices to GLB, and checks the geometry
 * that comes out. Seeded placements run through every writer of `placingWriters`, and the bounds
 * of the result are compared with those that three.js computes from the same matrices. The other
 * tests use matrices that shear: one looks at bounds again, the last at whether normals agree with
 * the winding of their triangles.
 */
import { readFileSync } from 'node:fs';
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { Box3, Matrix4, Quaternion, Vector3 } from 'three';
import { expect, test, vi } from 'vitest';
import { convertFiles } from '../backend/convert.ts';
import { boundsOf, corner } from '../fixtures/models.ts';
import { placingWriters } from '../fixtures/placed-corners.ts';

/** Moves by a hair up to a metre, turns by hundredths of a degree up to a half turn, and scales alike. */
function createPlacement(seed: number): Matrix4 {
  const random = createRandom(seed);
  for (let warmUp = 0; warmUp < 5; warmUp += 1) random(2);
  const any = () => random(20_001) / 10_000 - 1;
  const direction = () => new Vector3(any(), any(), any()).normalize();
  // Draws the exponent and not the size, so small values come up as often as large ones: a draw of
  // 30 gives 10 ** -3, which makes a move of 1 out of 1000 and a factor of 1.002 out of 2.
  const sizeUpTo = (largest: number) => largest * 10 ** -(random(50) / 10);
  const turn = new Quaternion().setFromAxisAngle(direction(), sizeUpTo(Math.PI));
  const factor = 1 + sizeUpTo(2);
  const move = direction().multiplyScalar(sizeUpTo(1000));
  return new Matrix4().compose(move, turn, new Vector3(factor, factor, factor));
}

test.for(Object.keys(placingWriters))(
  '%s shows parts where they are, however little they were moved, turned or scaled',
  async (name) => {
    vi.spyOn(console, 'warn').mockReturnValue();
    for (const seed of trialSeeds(1, 2, 3, 4, 5, 6, 7, 8)) {
      const placements = [createPlacement(seed), createPlacement(seed + 1000)];
      const content = placingWriters[name]!(placements);
      const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content;
      const { files } = await convertFiles([{ name, bytes }], { to: 'glb' });
      const box = new Box3().setFromPoints(
        placements.flatMap((matrix) =>
          corner.points.map((point) => new Vector3(...point).applyMatrix4(matrix)),
        ),
      );
      const bounds = await boundsOf(files[0]!.bytes);
      // Both lists hold the least x, y, z first and then the greatest, so they can be compared by
      // index.
      const differences = [...box.min, ...box.max].map((end, index) =>
        Math.abs(end - bounds[index]!),
      );
      expect(Math.max(...differences), `seed ${seed}`).toBeLessThan(0.01); // millimetres
    }
  },
);

test.for(['matrix.dae', 'part.3mf', 'part.usda'])('%s shows parts that lean', async (name) => {
  // x grows by twice z and y by half of it: a point at 0, 0, 30 lands at 60, 15, 30, hence the 60
  // below.
  const leaning = new Matrix4().set(1, 0, 2, 0, 0, 1, 0.5, 0, 0, 0, 1, 0, 0, 0, 0, 1);
  const content = placingWriters[name]!([leaning]);
  const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content;
  const { files } = await convertFiles([{ name, bytes }], { to: 'glb' });
  expect(await boundsOf(files[0]!.bytes)).toEqual([0, 0, 0, 60, 20, 30]);
});

test('the normals of a Collada part that leans in a mirror stay upright on its faces', async () => {
  const text = readFileSync(new URL('../fixtures/part.dae', import.meta.url), 'utf8');
  // The leading -1 mirrors x on top of the shear, which reverses the winding of the triangles.
  const leaning = text.replace(/(<matrix.*?>)[^<]*/, '$1-1 0 2 0 0 1 0.5 0 0 0 1 0 0 0 0 1');
  const bytes = new TextEncoder().encode(leaning);
  const { files } = await convertFiles([{ name: 'part.dae', bytes }], { to: 'glb' });
  const document = await readGltfDocument(files[0]!.bytes);
  const surface = document.getRoot().listMeshes()[0]!.listPrimitives()[0]!;
  const corners = Array.from(surface.getIndices()!.getArray()!, (index) =>
    ['POSITION', 'NORMAL'].map((name) =>
      new Vector3().fromArray(surface.getAttribute(name)!.getElement(index, [])),
    ),
  );
  for (let at = 0; at < corners.length; at += 3) {
    const [a, b, c] = corners.slice(at, at + 3).map(([position]) => position!);
    // The cross product follows the order of the indices, so a triangle still wound as before the
    // mirror would give about -1 below.
    const upright = b!.clone().sub(a!).cross(c!.clone().sub(a!)).normalize();
    expect(corners[at]![1]!.dot(upright)).toBeCloseTo(1);
  }
});
