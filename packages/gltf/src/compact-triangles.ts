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
  const triangleCount = Math.floor(indices.length / 3);
  const isVisible = (triangle: number) => {
    const a = indices[triangle * 3]!;
    const b = indices[triangle * 3 + 1]!;
    const c = indices[triangle * 3 + 2]!;
    return !(coincide(positions, a, b) || coincide(positions, b, c) || coincide(positions, c, a));
  };
  // Most meshes need no change, and copies of large ones take longer than a second look.
  let removed = 0;
  for (let triangle = 0; triangle < triangleCount; triangle += 1) {
    if (!isVisible(triangle)) removed += 1;
  }
  if (removed === 0) return { indices, removed, groups };

  const kept = indices.slice(0, (triangleCount - removed) * 3) as Indices;
  const startOf = new Uint32Array(triangleCount + 1); // where each triangle, or what follows it, has moved
  let length = 0;
  for (let triangle = 0; triangle < triangleCount; triangle += 1) {
    if (isVisible(triangle)) {
      for (let corner = triangle * 3; corner < triangle * 3 + 3; corner += 1) {
        kept[length] = indices[corner]!;
        length += 1;
      }
    }
    startOf[triangle + 1] = length;
  }
  return {
    indices: kept,
    removed,
    groups: groups.map((group) => {
      const start = startOf[group.start / 3]!;
      return { ...group, start, count: startOf[(group.start + group.count) / 3]! - start };
    }),
  };
}

/** Whether both corners are one place. Those that are missing or not finite stay for the writer to refuse. */
function coincide(positions: ArrayLike<number>, first: number, second: number): boolean {
  if (first === second) return true;
  const [a, b] = [first * 3, second * 3];
  const x = positions[a]! - positions[b]!;
  const y = positions[a + 1]! - positions[b + 1]!;
  const z = positions[a + 2]! - positions[b + 2]!;
  return x === 0 && y === 0 && z === 0;
}
