import type { Manifold, ManifoldToplevel } from 'manifold-3d';
import type { Vector } from '../vectors.ts';
import type { PolygonMesh } from './data.ts';

/** Starts the library for Booleans of meshes. */
export async function startManifold(): Promise<ManifoldToplevel> {
  const { default: load } = await import('manifold-3d');
  const manifold = await load();
  manifold.setup();
  return manifold;
}

/**
 * A mesh of triangles as the library has it, or null for one that isn't closed. Its points have single precision, so
 * they count from `origin`, which should be near. Whoever gets it deletes it.
 */
export function manifoldOf(
  { Manifold, Mesh }: ManifoldToplevel,
  { points, polygons }: PolygonMesh,
  origin: Vector,
): Manifold | null {
  const vertProperties = Float32Array.from(points, (at, index) => at - origin[index % 3]!);
  const triVerts = polygons.filter((_, at) => at % 4 > 0);
  try {
    return Manifold.ofMesh(new Mesh({ numProp: 3, vertProperties, triVerts }));
  } catch (error) {
    if (error instanceof Error && error.name === 'ManifoldError') return null;
    throw error;
  }
}
