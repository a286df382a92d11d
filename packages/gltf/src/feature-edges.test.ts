/*
 * Runs `detectEdges` on small meshes and compares segments written as text, six coordinates each.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { detectEdges } from './feature-edges.ts';
import { CUBE_INDICES, CUBE_POSITIONS } from './fixtures/cube.ts';

test('a cube has its twelve edges and no diagonals', () => {
  // Neighbouring faces of a cube stand at 90 degrees, so that threshold still counts them, while
  // 91 finds no crease and a closed cube has no boundary.
  for (const threshold of [30, 90]) {
    const segments = segmentsOf(CUBE_POSITIONS, CUBE_INDICES, threshold);
    assert.equal(new Set(segments).size, 12);
    for (const segment of segments) {
      const [ax = 0, ay = 0, az = 0, bx = 0, by = 0, bz = 0] = segment.split(' ').map(Number);
      assert.equal(Math.hypot(ax - bx, ay - by, az - bz), 1);
    }
  }
  assert.deepEqual(segmentsOf(CUBE_POSITIONS, CUBE_INDICES, 91), []);
});

test('creases come before the boundary, each in the order of the triangles', () => {
  // The triangles share the edge from 0 to 1 at a right angle. The degenerate one between them
  // must neither add a segment nor take the neighbour's place.
  const folded = [0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1];
  const degenerate = [0, 1, 1];
  assert.deepEqual(segmentsOf(folded, [0, 1, 2, ...degenerate, 1, 0, 3]), [
    '0 0 0 1 0 0',
    '1 0 0 0 1 0',
    '0 1 0 0 0 0',
    '0 0 0 0 0 1',
    '0 0 1 1 0 0',
  ]);
});

test('triangles without indices meet where their corners coincide, also at zeros of either sign', () => {
  // If 0 and -0 were kept apart, the shared diagonal would count twice as boundary, giving six
  // segments.
  const flat = [0, 0, 0, 1, 0, 0, 1, 1, 0, -0, -0, -0, 1, 1, -0, 0, 1, 0];
  assert.equal(segmentsOf(flat).length, 4);
});

function segmentsOf(positions: number[], indices?: number[], threshold?: number): string[] {
  const values = [...detectEdges(positions, indices, threshold).positions];
  return Array.from({ length: values.length / 6 }, (_, index) =>
    values.slice(index * 6, index * 6 + 6).join(' '),
  );
}
