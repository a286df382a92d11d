/*
 * Checks that the estimated growth of a mesh follows how its surface is bent. A helper samples
 * points and normals on a grid, writes them as a GLB and reads that back as chunks, and the same
 * pair of tolerances is then applied to a rod, a ball and a plate.
 */
import { readGlbChunks, TRIANGLES, writeGlb } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { estimateMesh } from './estimate-mesh.ts';

/** A grid of triangles on a surface, with its normals, in metres. */
function surface(at: (u: number, v: number) => { point: number[]; normal: number[] }, steps = 40) {
  const positions: number[] = [];
  const normals: number[] = [];
  const indices: number[] = [];
  for (let row = 0; row <= steps; row += 1) {
    for (let column = 0; column <= steps; column += 1) {
      const { point, normal } = at(row / steps, column / steps);
      positions.push(...point);
      normals.push(...normal);
      // The last row and column close the cells before them and start none, so 40 steps give 41 ×
      // 41 = 1681 vertices and 40 × 40 × 2 = 3200 triangles.
      if (row === steps || column === steps) continue;
      const corner = row * (steps + 1) + column;
      indices.push(corner, corner + 1, corner + steps + 1);
      indices.push(corner + 1, corner + steps + 2, corner + steps + 1);
    }
  }
  const glb = writeGlb({
    nodes: [
      {
        name: 'surface',
        primitives: [
          {
            mode: TRIANGLES,
            positions: new Float32Array(positions),
            normals: new Float32Array(normals),
            indices: new Uint32Array(indices),
            material: {},
          },
        ],
      },
    ],
  });
  const shown = { triangles: indices.length / 3, vertices: positions.length / 3, elapsed: 0 };
  return { chunks: readGlbChunks(glb)!, shown };
}

const radius = 0.1;
const rod = surface((u, v) => {
  const normal = [Math.cos(u), Math.sin(u), 0];
  return { point: [radius * normal[0]!, radius * normal[1]!, v], normal };
});
const ball = surface((u, v) => {
  const normal = [Math.cos(u) * Math.cos(v), Math.sin(u) * Math.cos(v), Math.sin(v)];
  return { point: normal.map((part) => part * radius), normal };
});
const plate = surface((u, v) => ({ point: [u, v, 0], normal: [0, 0, 1] }));

// Sides get shorter with the root of what they may lie off, and a ball is divided both ways.
test.for([
  ['a rod', rod, 5],
  ['a ball', ball, 25],
  ['a plate', plate, 1],
] as const)('tests get more triangles of %s than are shown', ([, { chunks, shown }, growth]) => {
  // At a radius of 100 mm the linear tolerance decides both times: √(8 × 0.25 / 100) ≈ 0.141 is
  // less than 20° in radians, and √(8 × 0.01 / 100) ≈ 0.028 less than 10°. Their ratio is 5,
  // squared for the ball.
  const tolerances = { linearTolerance: 0.25, angularTolerance: 20 };
  const finer = { linearTolerance: 0.01, angularTolerance: 10 };
  const { triangles, vertices } = estimateMesh(chunks, { ...shown, ...tolerances }, finer);
  expect(triangles / shown.triangles).toBeCloseTo(growth, 1);
  expect(vertices / shown.vertices).toBeCloseTo(growth, 1);
});
