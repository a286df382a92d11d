import { readGlbChunks, TRIANGLES, writeGlb } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { modelBoundsOf } from './model-bounds.ts';

test('a turned part is as large as what it holds, not as its own box', () => {
  const positions = new Float32Array([1, 0, 0, 0, 1, 0, -1, 0, 0, 0, -1, 0]);
  const indices = new Uint16Array([0, 1, 2, 0, 2, 3]);
  const half = Math.SQRT1_2;
  const glb = writeGlb({
    nodes: [
      {
        name: 'square on its corner',
        primitives: [{ mode: TRIANGLES, positions, indices, material: {} }],
        matrix: [half, half, 0, 0, -half, half, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1],
      },
    ],
  });
  const { min, max } = modelBoundsOf(readGlbChunks(glb)!)!;
  for (const axis of [0, 1] as const) {
    expect(min[axis]).toBeCloseTo(-half);
    expect(max[axis]).toBeCloseTo(half);
  }
});
