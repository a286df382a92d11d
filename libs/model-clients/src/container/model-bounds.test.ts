/*
 * Checks how large a model is said to be, and when it counts as empty, on small GLBs that are
 * written in memory and read back. The sizes are in metres, as the file has them, and each
 * expected value follows from the geometry of the shape.
 */
import { readGlbChunks, TRIANGLES, writeGlb } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { isEmpty, modelBoundsOf } from './model-bounds.ts';

test('a turned part is as large as what it holds, not as its own box', () => {
  // The corners lie on the axes, one unit out. Turned by 45°, they come to ±√½, while the turned
  // box of the mesh would reach √2.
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

test('a round part is as large as its kernel says, and turned, it may be larger than its triangles', () => {
  const sides = 12;
  // Half a step off the axes, so that no corner lies at the full radius: the largest x is cos 15°
  // ≈ 0.966.
  const rim = Array.from({ length: sides }, (_, side) => {
    const angle = (2 * Math.PI * (side + 0.5)) / sides;
    return [Math.cos(angle), Math.sin(angle), 0];
  });
  const positions = new Float32Array([...rim, ...rim.map(([x, y]) => [x!, y!, 1])].flat());
  const indices = Uint16Array.from(
    rim.flatMap((_, at) => [at, (at + 1) % sides, at + sides, (at + 1) % sides, at + sides, at]),
  );
  const normals = new Float32Array([...rim, ...rim].flat());
  const extras = { qivExactBounds: { min: [-1, -1, 0], max: [1, 1, 1] } };
  const boundsAt = (angle: number) => {
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    const primitive = {
      mode: TRIANGLES,
      positions,
      normals,
      indices,
      material: {},
      extras,
    } as const;
    const matrix = [cos, sin, 0, 0, -sin, cos, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
    return modelBoundsOf(
      readGlbChunks(writeGlb({ nodes: [{ name: 'rod', primitives: [primitive], matrix }] }))!,
    )!;
  };
  // Unturned, the exact box counts and nothing is uncertain.
  expect(boundsAt(0)).toEqual({ min: [-1, -1, 0], max: [1, 1, 1], uncertainty: 0 });
  // Turned, only the triangles count, up to about 0.987. The normals equal the rim's points, so
  // the bulge is the squared chord over 8, 0.268 / 8 ≈ 0.033, which is enough to reach 1.
  const { max, uncertainty } = boundsAt(0.1);
  expect(max[0]).toBeLessThan(1);
  expect(max[0] + uncertainty).toBeGreaterThanOrEqual(1);
  expect(uncertainty).toBeLessThan(0.05);
});

test('a model is empty where its file has shapes in another scene alone', () => {
  const positions = new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0]);
  const triangle = { mode: TRIANGLES, positions, material: {} } as const;
  const nodes = [{ name: 'a', primitives: [triangle] }];
  expect(isEmpty({ content: writeGlb({ nodes }) })).toBe(false);
  // The node is still in the file, but the shown scene doesn't lead to it.
  expect(isEmpty({ content: writeGlb({ nodes, asideRoots: [0] }) })).toBe(true);
  expect(isEmpty({ content: writeGlb({ nodes: [] }) })).toBe(true);
});
