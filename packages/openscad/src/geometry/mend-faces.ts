import { mendSurface, type FillRim } from '@zorlen/gltf';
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
 * Undefined where they enclose nothing.
 */
export function mendFaces(kernel: GeometryKernel, mesh: TriangleMesh): MendedFaces | undefined {
  const mended = mendSurface(mesh, createRimFiller(kernel));
  if (!mended) return undefined;
  try {
    const solid = createTriangleMesh(kernel, mended);
    if (!solid.isEmpty()) return { solid, hasFillings: mended.fillings.length > 0 };
    solid.delete();
    return undefined;
  } catch (error) {
    if (error instanceof OpenMeshError) return undefined;
    throw error;
  }
}

export function createRimFiller(kernel: GeometryKernel): FillRim {
  return (positions, rim) => {
    const points = rim.map((at) => [...positions.subarray(at * 3, at * 3 + 3)] as Point3);
    return triangulateFace(kernel, points, [...rim.keys()]).map((at) => rim[at]!);
  };
}
