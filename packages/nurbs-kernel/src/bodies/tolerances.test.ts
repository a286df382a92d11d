/*
 * Checks that the gaps in a body are measured, and that raising its tolerances covers them without
 * moving a point. Two bodies are built from the same square, one sound and one with a shifted
 * corner, and put in a table that the calls under test share, so that an update shows under the
 * same id.
 */
import assert from 'node:assert/strict';
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import { test } from 'vitest';
import { lineBetween } from '../curves/make.ts';
import { createTables, type Kernel } from '../objects.ts';
import type { Vector } from '../vectors.ts';
import type { Body } from './body.ts';
import { buildBody } from './build.ts';
import { toleranceCalls } from './tolerances.ts';

const ignore = () => undefined;
const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });

const corners: readonly Vector[] = [
  [0, 0, 0],
  [10, 0, 0],
  [10, 10, 0],
  [0, 10, 0],
];

/** A square face, one corner of which lies off its edges. */
const squareWithGap = (gap: number): Body =>
  buildBody(oc, {
    vertices: corners.map(([x, y, z], at) => ({
      point: at === 2 ? [x + gap, y, z] : [x, y, z],
      tolerance: 5e-6,
    })),
    edges: corners.map((corner, at) => {
      const end = (at + 1) % 4;
      // Edges run between the unshifted corners, so the gap opens at vertex 2, where edge 1 ends
      // and edge 2 starts.
      return { curve: lineBetween(corner, corners[end]!), start: at, end, tolerance: 1e-7 };
    }),
    faces: [
      {
        surface: {
          kind: 'plane',
          frame: { origin: [0, 0, 0], x: [1, 0, 0], y: [0, 1, 0], z: [0, 0, 1] },
          u: [-Infinity, Infinity],
          v: [-Infinity, Infinity],
        },
        tolerance: 1e-7,
        loops: [corners.map((_, edge) => ({ edge, forward: true }))],
      },
    ],
    shells: [{ faces: [{ face: 0, natural: true }], solid: -1 }],
  });

test('tolerances grow until they cover a gap, and nothing moves', () => {
  const bodies = createTables()<Body>('body');
  const calls = toleranceCalls({ oc, bodies } as unknown as Kernel);
  const [sound, open] = [0, 1.1e-5].map((gap) => bodies.add(squareWithGap(gap))) as [
    number,
    number,
  ];
  assert.equal(calls.tolerance_gaps(sound).violated, false);
  // The gap of 1.1e-5 is wider than the vertex's 5e-6. The update below raises that to 1.01 times
  // the gap, about 1.11e-5.
  const gaps = calls.tolerance_gaps(open);
  assert.equal(gaps.violated, true);
  assert.ok(Math.abs(gaps.vertex_edge - 1.1e-5) < 1e-12);

  // Read before the update, which puts a new body under this id and releases the old one.
  const { tags, data } = bodies.get(open);
  calls.update_tolerances(open);
  assert.equal(calls.tolerance_gaps(open).violated, false);
  const after = bodies.get(open);
  assert.deepEqual(after.tags, tags);
  assert.deepEqual(
    after.data.vertices.map(({ point }) => point),
    data.vertices.map(({ point }) => point),
  );
});
