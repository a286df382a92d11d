import type { Manifold } from 'manifold-3d';
import type { GeometryKernel, Point3 } from './kernel.ts';
import { createMesh, OpenMeshError } from './meshes.ts';
import { createSkin } from './open-meshes.ts';

export interface Polyhedron {
  readonly points: readonly Point3[];
  /** Clockwise as seen from outside. */
  readonly faces: readonly (readonly number[])[];
}

/** Faces that enclose nothing are a fault, but give a skin that shows where they are. */
export function createPolyhedron(
  kernel: GeometryKernel,
  { points, faces }: Polyhedron,
  tell: (fault: string) => void,
): Manifold {
  const outward = faces.map((face) => face.toReversed());
  try {
    return createMesh(kernel, points, outward);
  } catch (error) {
    if (!(error instanceof OpenMeshError)) throw error;
    tell(`This polyhedron has a fault: ${error.message}`);
    return (error.mesh && createSkin(kernel, error.mesh)) ?? kernel.Manifold.union([]);
  }
}

/** Only the points count in a hull: models give faces that enclose nothing, and flat ones. */
export function createHullOfFaces(kernel: GeometryKernel, { points, faces }: Polyhedron): Manifold {
  const used = [...new Set(faces.flat())].map((index) => points[index]!);
  const hull = kernel.Manifold.hull(used);
  if (!hull.isEmpty()) return hull;
  hull.delete();
  return createPolyhedron(kernel, { points, faces }, () => undefined);
}
