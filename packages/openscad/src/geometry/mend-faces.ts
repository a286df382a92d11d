import { isMereGuess, mendSurface } from '@zorlen/gltf';
import type { Manifold } from 'manifold-3d';
import type { GeometryKernel, Point3, TriangleMesh } from './kernel.ts';
import { createTriangleMesh, OpenMeshError, triangulateFace } from './meshes.ts';

export interface MendedFaces {
  readonly solid: Manifold;
  /** Whether it has faces that the file lacks. */
  readonly hasFillings: boolean;
}

/**
 * The solid that faces were meant to enclose, where some of them are missing, doubled or wound the wrong way round.
 * Undefined where that is too much of a guess.
 */
export function mendFaces(kernel: GeometryKernel, mesh: TriangleMesh): MendedFaces | undefined {
  const mended = mendSurface(mesh, (positions, rim) => {
    const points = rim.map((at) => [...positions.subarray(at * 3, at * 3 + 3)] as Point3);
    return triangulateFace(kernel, points, [...rim.keys()]).map((at) => rim[at]!);
  });
  if (!mended || isMereGuess(mended)) return undefined;
  try {
    const solid = createTriangleMesh(kernel, mended);
    return { solid, hasFillings: mended.fillings.length > 0 };
  } catch (error) {
    if (error instanceof OpenMeshError) return undefined;
    throw error;
  }
}
