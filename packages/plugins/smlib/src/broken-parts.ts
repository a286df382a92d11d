import { visibleTrianglesOf, type ShapeGeometry } from '@zorlen/gltf/shape-scene';
import { countOpenEdges, createBrokenShapeIssue } from '@zorlen/opencascade';
import type { KernelIssue } from '@zorlen/types';
import type { MeshableShape, ShapeConfig } from './handle.ts';
import { kernelId } from './identity.ts';
import type { KestrelioLibrary } from './library.ts';

/** Warns of solids whose triangles leave gaps or look inwards, so that they can't be printed as they are shown. */
export function findBrokenParts(
  { Part, Mesh }: Pick<KestrelioLibrary, 'Part' | 'Mesh'>,
  shapes: readonly ShapeConfig<MeshableShape>[],
  geometries: readonly ShapeGeometry[],
): KernelIssue[] {
  return shapes.flatMap(({ shape, name }, index) => {
    const { faces } = geometries[index]!;
    const isSolid = shape instanceof Part && !shape._h.merged; // merged ones have walls between their cells
    if (!isSolid || faces.triangles.length === 0 || visibleTrianglesOf(faces).isClosed) return [];
    // Solids may touch themselves along a line.
    const isBroken =
      countOpenEdges(faces.vertices, faces.triangles) > 0 ||
      new Mesh(faces.vertices, faces.triangles).volume < 0;
    return isBroken ? createBrokenShapeIssue({ kernelId, name }) : [];
  });
}
