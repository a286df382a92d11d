import { LINES } from '@zorlen/gltf';
import { readGltfDocument, writeGltfDocument } from '@zorlen/gltf/extensions';

/** Leaves out the lines that show edges: other programs would take them for parts of the model. */
export async function withoutLines(glb: Uint8Array): Promise<Uint8Array> {
  const document = await readGltfDocument(glb);
  for (const mesh of document.getRoot().listMeshes()) {
    for (const primitive of mesh.listPrimitives()) {
      if (primitive.getMode() !== LINES) continue;
      primitive.getAttribute('POSITION')?.dispose();
      primitive.dispose();
    }
  }
  return writeGltfDocument(document, 'glb');
}
