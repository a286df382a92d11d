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
  // Plain loops: with a function for each number, this would take a quarter of a Boolean's time.
  const vertProperties = new Float32Array(points.length);
  for (let at = 0; at < points.length; at += 1) vertProperties[at] = points[at]! - origin[at % 3]!;
  const triVerts = new Uint32Array((polygons.length / 4) * 3);
  for (let from = 1, at = 0; from < polygons.length; from += 4, at += 3) {
    triVerts[at] = polygons[from]!;
    triVerts[at + 1] = polygons[from + 1]!;
    triVerts[at + 2] = polygons[from + 2]!;
  }
  try {
    return Manifold.ofMesh(new Mesh({ numProp: 3, vertProperties, triVerts }));
  } catch (error) {
    if (error instanceof Error && error.name === 'ManifoldError') return null;
    throw error;
  }
}
