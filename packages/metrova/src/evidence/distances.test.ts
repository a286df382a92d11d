/*
 * Checks the bounding tree against brute force on a cloud of random triangles. Distances from a
 * point are held against a dense sampling of every triangle, and the distance between two trees
 * against the smallest one over all pairs of triangles.
 */
import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { BoundingTree } from './bounding-tree.ts';
import { triangleDistance, type Triangle } from './triangle-distance.ts';
import { lengthOf, minus, plus, times, type Vector } from './vectors.ts';

const random = createRandom(39);
const pointIn = (size: number): Vector =>
  [0, 1, 2].map(() => (random(10_000) / 10_000 - 0.5) * size) as never;
const triangles = Array.from({ length: 200 }, (): Triangle => {
  const middle = pointIn(20);
  return [0, 1, 2].map(() => plus(middle, pointIn(3))) as never;
});

function treeOf(list: readonly Triangle[]): BoundingTree {
  // No triangle shares a point with another here, so corner n is simply point n.
  const corners = Uint32Array.from({ length: list.length * 3 }, (_, corner) => corner);
  return new BoundingTree({ points: Float64Array.from(list.flat(2)), corners });
}

/** Looks at very many points of a triangle. */
function sampledDistance(point: Vector, [a, b, c]: Triangle): number {
  const steps = 60;
  let nearest = Infinity;
  for (let s = 0; s <= steps; s += 1) {
    for (let t = 0; s + t <= steps; t += 1) {
      const along = plus(times(minus(b, a), s / steps), times(minus(c, a), t / steps));
      nearest = Math.min(nearest, lengthOf(minus(plus(a, along), point)));
    }
  }
  return nearest;
}

test('finds the distance that a look at everything finds', () => {
  const tree = treeOf(triangles);
  for (let round = 0; round < 20; round += 1) {
    const point = pointIn(30);
    const sampled = Math.min(...triangles.map((triangle) => sampledDistance(point, triangle)));
    const found = tree.distanceTo(point);
    // Samples lie on the triangles, so they can only overestimate the distance.
    expect(found).toBeLessThanOrEqual(sampled + 1e-9);
    // Edges are at most 3 × √3 ≈ 5.2 long, so neighbouring samples lie at most 0.087 apart.
    expect(found).toBeGreaterThan(sampled - 0.1);
  }
  // The cloud stays within 11.5 of 0 along x, so a shift by 24 leaves a gap of at least 1.
  const moved = triangles.map((triangle) =>
    triangle.map((corner) => plus(corner, [24, 0, 0])),
  ) as unknown as Triangle[];
  const all = triangles.flatMap((one) => moved.map((other) => triangleDistance(one, other)));
  expect(tree.distanceBetween(treeOf(moved))).toBeCloseTo(Math.min(...all), 9);
});
