import type { FaceGroup } from './cad-topology.ts';

/**
 * Drops the triangles that have two corners in one place, which show nothing. Slivers stay, since the
 * mesh would no longer be closed without them. Face groups follow their triangles and keep their places
 * in the list, also when they lose all of them.
 */
export function compactTriangleIndices<Indices extends Uint8Array | Uint16Array | Uint32Array>({
  positions,
  indices,
  groups = [],
}: {
  positions: ArrayLike<number>;
  indices: Indices;
  groups?: readonly FaceGroup[];
}): { indices: Indices; removed: number; groups: readonly FaceGroup[] } {
  const kept = indices.slice();
  const triangleCount = Math.floor(indices.length / 3);
  const startOf = new Uint32Array(triangleCount + 1); // where each triangle, or what follows it, has moved
  let length = 0;
  for (let triangle = 0; triangle < triangleCount; triangle += 1) {
    const a = indices[triangle * 3]!;
    const b = indices[triangle * 3 + 1]!;
    const c = indices[triangle * 3 + 2]!;
    if (!(coincide(positions, a, b) || coincide(positions, b, c) || coincide(positions, c, a))) {
      kept[length] = a;
      kept[length + 1] = b;
      kept[length + 2] = c;
      length += 3;
    }
    startOf[triangle + 1] = length;
  }
  const removed = triangleCount - length / 3;
  if (removed === 0) return { indices, removed, groups };
  return {
    indices: kept.slice(0, length) as Indices,
    removed,
    groups: groups.map((group) => {
      const start = startOf[group.start / 3]!;
      return { ...group, start, count: startOf[(group.start + group.count) / 3]! - start };
    }),
  };
}

function coincide(positions: ArrayLike<number>, first: number, second: number): boolean {
  if (first === second) return true;
  let distance = 0; // NaN where a corner is missing or not finite: those stay for the writer to refuse
  for (let axis = 0; axis < 3; axis += 1) {
    distance += Math.abs(positions[first * 3 + axis]! - positions[second * 3 + axis]!);
  }
  return distance === 0;
}
