import type { Document, Mesh, Primitive, Property } from '@gltf-transform/core';
import { isClosedTriangleMesh } from './closed-mesh.ts';
import { readGlbJson, writeGlbJson } from './glb-chunks.ts';
import { TRIANGLES } from './glb-scene.ts';
import type { MeshPart } from './weld.ts';

/**
 * Makes the opaque materials of closed meshes single-sided, since nobody sees their insides. Where other
 * meshes use the same material, the closed ones get a copy. Tells whether there was anything to change.
 */
export function markClosedMeshesSingleSided(document: Document): boolean {
  const closed = new Set<Property>(document.getRoot().listMeshes().flatMap(closedPrimitivesOf));
  const doubleSided = document
    .getRoot()
    .listMaterials()
    .filter((material) => material.getDoubleSided() && material.getAlphaMode() === 'OPAQUE');
  let hasChanged = false;
  for (const material of doubleSided) {
    const users = material.listParents().filter((parent) => parent !== document.getRoot());
    const closedUsers = users.filter((user) => closed.has(user)) as Primitive[];
    if (closedUsers.length === 0) continue;
    hasChanged = true;
    const singleSided = closedUsers.length === users.length ? material : material.clone();
    singleSided.setDoubleSided(false);
    for (const user of closedUsers) user.setMaterial(singleSided);
  }
  return hasChanged;
}

/**
 * Marks the closed meshes of a finished GLB, where only flags in its JSON change: a material that open meshes share
 * stays double-sided. Bytes without anything to change come back as they are.
 */
export async function markClosedGlbMeshesSingleSided(glb: Uint8Array): Promise<Uint8Array> {
  const json = readGlbJson(glb);
  const mayChange = (json.materials ?? []).some(
    ({ doubleSided, alphaMode = 'OPAQUE' }) => doubleSided === true && alphaMode === 'OPAQUE',
  );
  if (!mayChange) return glb; // its meshes needn't be looked at

  const { readGltfDocument } = await import('./extensions/gltf-io.ts');
  const document = await readGltfDocument(glb);
  if (!markClosedMeshesSingleSided(document)) return glb;

  const materials = document.getRoot().listMaterials(); // copies come after those of the file
  const changed = (json.materials ?? []).filter(
    (material, index) => material.doubleSided === true && !materials[index]?.getDoubleSided(),
  );
  for (const material of changed) material.doubleSided = false;
  return changed.length === 0 ? glb : writeGlbJson(glb, json);
}

/** The mesh's triangles, when all of them can be read and together are closed. */
function closedPrimitivesOf(mesh: Mesh): Primitive[] {
  const primitives = mesh.listPrimitives().filter((one) => one.getMode() === TRIANGLES);
  const parts = primitives.map(trianglesOf).filter((part) => part !== undefined);
  return parts.length === primitives.length && isClosedTriangleMesh(parts) ? primitives : [];
}

function trianglesOf(primitive: Primitive): MeshPart | undefined {
  // Quantized positions are taken as they are: a common scale neither opens nor closes a mesh.
  const positions = primitive.getAttribute('POSITION')?.getArray();
  return positions
    ? { positions, indices: primitive.getIndices()?.getArray() ?? undefined }
    : undefined;
}
