import type { Point } from './nurbs-curve.ts';

/** Finds the vertex nearest to a point, or -1 where none lies within reach. */
export type VertexLocator = (x: number, y: number, z: number) => number;

/**
 * Each vertex is entered into its own cell of a grid and the 26 around it, so that a search looks into one cell alone:
 * there are few vertices, but they are looked for at each point of a mesh's borders.
 */
export function vertexLocator(positions: readonly Point[], reach: number): VertexLocator {
  const cellOf = (value: number) => Math.floor(value / reach);
  const nearby = new Map<number, number[]>();
  // Of equally near vertices the last one in this order is found, wherever the search comes from.
  const ordered = positions
    .map((position, index) => ({ cell: position.map(cellOf) as [number, number, number], index }))
    .toSorted(({ cell: a }, { cell: b }) => a[0] - b[0] || a[1] - b[1] || a[2] - b[2]);
  for (const { cell, index } of ordered) {
    for (const key of keysAround(cell)) nearby.getOrInsertComputed(key, () => []).push(index);
  }
  return (x, y, z) => {
    let found = -1;
    let least = reach;
    for (const index of nearby.get(hashOf(cellOf(x), cellOf(y), cellOf(z))) ?? []) {
      const [px, py, pz] = positions[index]!;
      const distance = Math.hypot(px - x, py - y, pz - z);
      if (distance > least) continue;
      least = distance;
      found = index;
    }
    return found;
  };
}

/** Different cells may have the same hash: the distance tells. */
function keysAround([i, j, k]: readonly [number, number, number]): ReadonlySet<number> {
  const steps = [-1, 0, 1];
  return new Set(
    steps.flatMap((di) => steps.flatMap((dj) => steps.map((dk) => hashOf(i + di, j + dj, k + dk)))),
  );
}

function hashOf(i: number, j: number, k: number): number {
  return Math.imul(i, 73_856_093) ^ Math.imul(j, 19_349_663) ^ Math.imul(k, 83_492_791);
}
