import type { FaceGroup } from '@zorlen/gltf';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings } from './instance.ts';
import { readNumbers } from './native-memory.ts';
import type { MeshTolerances } from './tessellation.ts';

/** The meshed faces of a shape, in its own frame and in millimetres. */
export interface ShapeFaces {
  readonly vertices: Float32Array;
  readonly normals: Float32Array;
  readonly triangles: Uint32Array;
  /** A face's id is its hash code. */
  readonly faceGroups: readonly FaceGroup[];
}

/**
 * Meshes a shape, wherever it is placed, and leaves the mesh on it. The extractor meshes anew each time: the mesher
 * alone keeps a mesh that is finer than what it is asked for.
 */
export function extractShapeFaces(
  oc: Bindings,
  shape: TopoDS_Shape,
  { linearTolerance, angularTolerance }: MeshTolerances,
): ShapeFaces {
  using origin = new oc.TopLoc_Location();
  using unplaced = shape.Located(origin);
  using mesh = oc.ReplicadMeshExtractor.extract(unplaced, linearTolerance, angularTolerance, false);
  const groups = readNumbers(oc, Int32Array, mesh.getFaceGroupsPtr(), mesh.getFaceGroupsSize());
  return {
    vertices: readNumbers(oc, Float32Array, mesh.getVerticesPtr(), mesh.getVerticesSize()),
    normals: readNumbers(oc, Float32Array, mesh.getNormalsPtr(), mesh.getNormalsSize()),
    triangles: readNumbers(oc, Uint32Array, mesh.getTrianglesPtr(), mesh.getTrianglesSize()),
    faceGroups: Array.from({ length: groups.length / 3 }, (_, face) => ({
      start: groups[face * 3]!,
      count: groups[face * 3 + 1]!,
      faceId: groups[face * 3 + 2]!,
    })),
  };
}
