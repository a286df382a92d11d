/*
 * Measures small meshes built from one cube and compares the whole result. Each case is laid over
 * the numbers of a closed cube, so it lists just the fields that differ from them.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { CUBE_INDICES as indices, CUBE_POSITIONS as positions } from './fixtures/cube.ts';
import { measureMeshTopology, type MeshTopology } from './mesh-topology.ts';

const regular: MeshTopology = {
  totalEdges: 18,
  irregularEdges: 0,
  openBoundaryEdges: 0,
  nonManifoldEdges: 0,
  boundaryCentroid: null,
};
/**
 * Moved by 1 along x and y but not along z, the second cube has one upright edge in common with
 * the first: 18 + 18 − 1 = 35 edges.
 */
const shifted = positions.map((value, index) => (index % 3 === 2 ? value : value + 1));

for (const [mesh, parts, expected] of [
  ['a cube', [{ positions, indices }], regular],
  [
    'a cube without its bottom',
    [{ positions, indices: indices.slice(6) }],
    { totalEdges: 17, irregularEdges: 4, openBoundaryEdges: 4, boundaryCentroid: [0.5, 0.5, 0] },
  ],
  [
    'a cube with one triangle turned round',
    [{ positions, indices: [0, 1, 2, ...indices.slice(3)] }],
    { irregularEdges: 3 },
  ],
  [
    'two cubes that share an edge',
    [
      { positions, indices },
      { positions: shifted, indices },
    ],
    { totalEdges: 35, irregularEdges: 1, nonManifoldEdges: 1 },
  ],
  ['nothing', [], { totalEdges: 0 }],
] as const) {
  test(`tells how the triangles of ${mesh} meet`, () => {
    assert.deepEqual(measureMeshTopology(parts), { ...regular, ...expected });
  });
}
