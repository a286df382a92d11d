import {
  extractShapeFaces,
  hashCodeOf,
  type MeshTolerances,
  type ShapeFaces,
} from '@zorlen/opencascade';
import type { Prototype } from '../bodies/prototype.ts';

/**
 * Meshes a shape, with one group of triangles for each face, in the order of the body's faces. OpenCascade leaves out
 * faces that it can't mesh, whose groups are empty here, and meets a face that two cells share once for each of them.
 */
export function meshFaces(prototype: Prototype, tolerances: MeshTolerances): ShapeFaces {
  const { oc, shape, data } = prototype;
  const mesh = extractShapeFaces(oc, shape, tolerances);
  const groups = new Map(mesh.faceGroups.map((group) => [group.faceId, group]));
  if (groups.size === data.faces.length) return { ...mesh, faceGroups: [...groups.values()] };
  const faceGroups = data.faces.map((_, face) => {
    const faceId = hashCodeOf(oc, prototype.nativeFaces.FindKey(face + 1));
    return groups.get(faceId) ?? { start: 0, count: 0, faceId };
  });
  return { ...mesh, faceGroups };
}
