import type { Manifold, ManifoldToplevel } from 'manifold-3d';
import { boxOfPoints } from '../curves/box.ts';
import { add, scaled, type Vector } from '../vectors.ts';
import type { PolygonMesh } from './data.ts';
import { manifoldOf } from './manifold.ts';

/**
 * The volume that a mesh has in common with all others together, or has outside of them. Null where one of the meshes
 * isn't closed.
 */
export function overlapVolume(
  library: ManifoldToplevel,
  mesh: PolygonMesh,
  others: readonly PolygonMesh[],
  isOutside: boolean,
): number | null {
  const made: Manifold[] = [];
  const owned = (manifold: Manifold) => {
    made.push(manifold);
    return manifold;
  };
  const origin = middleOf(mesh);
  try {
    const [own, ...rest] = [mesh, ...others].map((one) => {
      const manifold = manifoldOf(library, one, origin);
      return manifold && owned(manifold);
    });
    if (!own || rest.includes(null)) return null;
    const together = owned(library.Manifold.union(rest as Manifold[]));
    return owned(isOutside ? own.subtract(together) : own.intersect(together)).volume();
  } finally {
    for (const manifold of made) manifold.delete();
  }
}

function middleOf({ points }: PolygonMesh): Vector {
  const triples = Array.from({ length: points.length / 3 }, (_, at): Vector => [
    points[3 * at]!,
    points[3 * at + 1]!,
    points[3 * at + 2]!,
  ]);
  const [low, high] = boxOfPoints(triples);
  return scaled(add(low, high), 0.5);
}
