import type { TriangleMesh } from './triangle-model.ts';

/** Whether the surface has no open edge, so that every section of it is a closed line. */
export function isClosedMesh({ positions, indices }: TriangleMesh): boolean {
  const vertexCount = positions.length / 3;
  const open = new Set<number>();
  for (let first = 0; first + 2 < indices.length; first += 3) {
    for (let side = 0; side < 3; side += 1) {
      const one = indices[first + side]!;
      const other = indices[first + ((side + 1) % 3)]!;
      const edge = Math.min(one, other) * vertexCount + Math.max(one, other);
      if (!open.delete(edge)) open.add(edge);
    }
  }
  return open.size === 0;
}
