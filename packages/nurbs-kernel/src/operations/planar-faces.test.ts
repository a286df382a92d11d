/*
 * Checks that a bevelled rectangle with a triangular hole becomes one flat face, whichever of its
 * corners the outline starts from.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { KernelCalls } from '../contract.ts';
import type { Point } from '../records.ts';
import { createKernelModule } from '../module.ts';

const k = (await createKernelModule()) as unknown as KernelCalls;

test('an outline may begin and end with pieces that are shorter than its tolerance', () => {
  const bevel = 1e-5;
  const outline: Point[] = [
    [bevel, 0, 0],
    [100 - bevel, 0, 0],
    [100, bevel, 0],
    [100, 50, 0],
    [0, 50, 0],
    [0, bevel, 0],
  ];
  const hole: Point[] = [
    [10, 10, 0],
    [20, 10, 0],
    [20, 20, 0],
  ];
  // Each start puts the bevels, about 1.4e-5 long, elsewhere in the order, also first and last.
  // The tolerance is a millionth of the outline's size, here about 1.1e-4.
  for (const first of outline.keys()) {
    const turned = [...outline.slice(first), ...outline.slice(0, first)];
    const curves = [turned, hole].flatMap((points) =>
      points.map((point, i) => k.create_line_segment(point, points[(i + 1) % points.length]!)),
    );
    const face = k.create_planar_faces(curves, [0, 0, 1]);
    assert.equal(k.brep_face_count(face), 1, `from point ${first}`);
    assert.equal(k.brep_edge_count(face), 9);
    // 100 · 50 less the triangle's 50; the bevels take only 1e-10.
    assert.ok(Math.abs(k.brep_measure(face, 1e-9).area - 4950) < 1e-6);
  }
});
