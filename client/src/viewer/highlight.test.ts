/*
 * Checks that the highlight of a part follows its joint, by loading a model of one triangle,
 * highlighting it, moving it and comparing the bounds.
 */
import { TRIANGLES, writeGlb } from '@zorlen/gltf';
import { Box3, Group, Matrix4 } from 'three';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ShownModel } from '../geometry/shown-model.ts';
import { highlightPart } from './highlight.ts';

test('the veil over a part goes with it when a joint moves', async () => {
  vi.stubGlobal('ProgressEvent', Event); // browsers have it, and the loader tells its progress
  onTestFinished(() => void vi.unstubAllGlobals());
  const positions = Float32Array.of(0, 0, 0, 1, 0, 0, 0, 1, 0);
  const arm = { name: 'Arm', primitives: [{ mode: TRIANGLES, positions, material: {} }] } as const;
  const model = await ShownModel.load(writeGlb({ nodes: [arm] }));
  const marks = new Group();
  highlightPart({ marks, draw: () => undefined }, model, 'Arm');
  model.pose(new Map([['Arm', new Matrix4().makeTranslation(3, 0, 0)]]));
  // Passes through the group as a draw would. A veil placed by its own position would be put back
  // at the origin here.
  marks.updateMatrixWorld();
  expect(new Box3().setFromObject(marks)).toEqual(model.bounds);
});
