/*
 * Measures how much of one mesh lies within or outside the others by a Boolean in the manifold
 * library, and provides the box and middle of a mesh's points. The middle serves as the common
 * origin that keeps coordinates small in single precision.
 */
import type { Manifold, ManifoldToplevel } from 'manifold-3d';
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
    // One open mesh voids the result, but those already converted are still deleted below.
    if (!own || rest.includes(null)) return null;
    const together = owned(library.Manifold.union(rest as Manifold[]));
    // The volume is read before the finally block deletes the solid it comes from.
    return owned(isOutside ? own.subtract(together) : own.intersect(together)).volume();
  } finally {
    for (const manifold of made) manifold.delete();
  }
}

type Points = Pick<PolygonMesh, 'points'>;

export function middleOf(mesh: Points): Vector {
  const [low, high] = boxAround(mesh);
  return scaled(add(low, high), 0.5);
}

/**
 * Coordinates lie flat as x, y, z, so the index modulo 3 is the axis. Without points the box stays
 * inverted, from Infinity to -Infinity, and its middle is NaN.
 */
export function boxAround({ points }: Points): [low: Vector, high: Vector] {
  const low: [number, number, number] = [Infinity, Infinity, Infinity];
  const high: [number, number, number] = [-Infinity, -Infinity, -Infinity];
  for (let at = 0; at < points.length; at += 1) {
    const axis = at % 3;
    low[axis] = Math.min(low[axis]!, points[at]!);
    high[axis] = Math.max(high[axis]!, points[at]!);
  }
  return [low, high];
}
