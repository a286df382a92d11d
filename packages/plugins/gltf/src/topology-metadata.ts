import type { Document } from '@gltf-transform/core';
import { kittyCadBoundaryRepresentationExtension, zorlenTopologyExtension } from '@zorlen/types';

const extensions = [zorlenTopologyExtension, kittyCadBoundaryRepresentationExtension];
const groups = ['faceGroups', 'edgeGroups'];

/** Whether the document tells of faces and edges by the places of their vertices. */
export function hasTopologyMetadata(document: Document): boolean {
  const root = document.getRoot();
  return (
    extensions.some((name) => root.getExtension(name)) ||
    root
      .listMeshes()
      .flatMap((mesh) => mesh.listPrimitives())
      .some((primitive) => groups.some((name) => Object.hasOwn(primitive.getExtras(), name)))
  );
}
