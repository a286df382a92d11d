import { WebIO, type Document, type GLTF } from '@gltf-transform/core';
import { isGlb } from '../glb-chunks.ts';
import { embedGltfResources, encodeGltfJson } from '../gltf-resources.ts';
import { prepareGltfIo } from './prepare-io.ts';

const io = prepareGltfIo(new WebIO());

/** Reads a GLB or glTF JSON that needs no other file. */
export async function readGltfDocument(bytes: Uint8Array): Promise<Document> {
  // The library reads 32-bit words in place, which have to lie at multiples of four bytes.
  if (isGlb(bytes))
    return io.readBinary(bytes.byteOffset % 4 === 0 ? bytes : new Uint8Array(bytes));
  const json = JSON.parse(new TextDecoder().decode(bytes)) as GLTF.IGLTF;
  return io.readJSON({ json, resources: {} });
}

export async function writeGltfDocument(
  document: Document,
  format: 'glb' | 'gltf',
): Promise<Uint8Array<ArrayBuffer>> {
  if (format === 'glb') {
    joinBuffers(document);
    return io.writeBinary(document);
  }
  const { json, resources } = await io.writeJSON(document);
  return encodeGltfJson(embedGltfResources(json, resources));
}

/** A GLB has room for one buffer. */
function joinBuffers(document: Document): void {
  const [buffer, ...others] = document.getRoot().listBuffers();
  if (others.length === 0) return;
  for (const accessor of document.getRoot().listAccessors()) accessor.setBuffer(buffer ?? null);
  for (const other of others) other.dispose();
}
