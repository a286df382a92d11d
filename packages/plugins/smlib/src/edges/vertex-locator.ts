import type { Point } from './nurbs-curve.ts';

/** Finds the vertex nearest to a point, or -1 where none lies within reach. */
export type VertexLocator = (x: number, y: number, z: number) => number;

export function vertexLocator(positions: readonly Point[], reach: number): VertexLocator {
  const cellOf = (value: number) => Math.floor(value / reach);
  const cells = Map.groupBy(positions.keys(), (index) => positions[index]!.map(cellOf).join());
  return (x, y, z) => {
    let found = -1;
    let least = reach;
    for (let i = cellOf(x) - 1; i <= cellOf(x) + 1; i += 1) {
      for (let j = cellOf(y) - 1; j <= cellOf(y) + 1; j += 1) {
        for (let k = cellOf(z) - 1; k <= cellOf(z) + 1; k += 1) {
          for (const index of cells.get(`${i},${j},${k}`) ?? []) {
            const [px, py, pz] = positions[index]!;
            const distance = Math.hypot(px - x, py - y, pz - z);
            if (distance > least) continue;
            least = distance;
            found = index;
          }
        }
      }
    }
    return found;
  };
}
