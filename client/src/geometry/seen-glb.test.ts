/*
 * Writes a small GLB of three triangles, moves one part and hides another in the loaded model,
 * then loads the exported file anew to check where its parts are.
 */
import { TRIANGLES, writeGlb } from '@zorlen/gltf';
import { Matrix4, Vector3 } from 'three';
import { expect, onTestFinished, test, vi } from 'vitest';
import { glbOfSeen } from './seen-glb.ts';
import { ShownModel } from './shown-model.ts';

test('a file of what is seen has moved parts where they are, and no hidden ones', async () => {
  vi.stubGlobal('ProgressEvent', Event); // browsers have it, and the loader tells its progress
  onTestFinished(() => void vi.unstubAllGlobals());
  const partAt = (name: string, x: number) => {
    const positions = Float32Array.of(x, 0, 0, x + 1, 0, 0, x, 1, 0);
    return { name, primitives: [{ mode: TRIANGLES, positions, material: {} } as const] };
  };
  const glb = writeGlb({ nodes: [partAt('Rail', 0), partAt('Arm', 5), partAt('Lid', 20)] });
  const model = await ShownModel.load(glb);
  model.pose(new Map([['Arm', new Matrix4().makeTranslation(3, 0, 0)]]));
  model.hide(new Set(['Lid']));

  // Lid keeps its name among the parts but has nothing to bound: an empty Box3 has its minimum at
  // Infinity.
  const seen = await ShownModel.load(glbOfSeen(glb, model)!);
  const places = seen.parts.map((part) => [part.name, seen.boundsOf(part).min.x]);
  expect(places).toEqual([
    ['Rail', 0],
    ['Arm', 8],
    ['Lid', Infinity],
  ]);
  // From the left of Rail at 0 to the right of Arm at 5 + 3 + 1 = 9; a visible Lid would stretch
  // it to 21.
  expect(seen.bounds.getSize(new Vector3()).x).toBe(9);
});
