import type { Document, GLTF, JSONDocument, PlatformIO } from '@gltf-transform/core';
import { KHRDracoMeshCompression } from '@gltf-transform/extensions';
import type { DracoOptions } from '@gltf-transform/functions';

const { EXTENSION_NAME } = KHRDracoMeshCompression;

/** Gives a document that is written without compression. */
export async function readDecompressed(io: PlatformIO, source: JSONDocument): Promise<Document> {
  if (usesDracoCompression(source.json)) {
    io.registerDependencies({ 'draco3d.decoder': await loadDracoDecoder() });
  }
  const document = await io.readJSON(source);
  const used = document.getRoot().listExtensionsUsed();
  used.find(({ extensionName }) => extensionName === EXTENSION_NAME)?.dispose();
  return document;
}

/** Has the meshes compressed when the document is written. */
export async function compressMeshes(
  io: PlatformIO,
  document: Document,
  settings: DracoOptions,
): Promise<void> {
  const { draco } = await import('@gltf-transform/functions');
  await document.transform(draco(settings));
  io.registerDependencies({ 'draco3d.encoder': await loadDracoEncoder() });
}

function usesDracoCompression({ extensionsUsed }: GLTF.IGLTF): boolean {
  return extensionsUsed?.includes(EXTENSION_NAME) === true;
}

// A codec starts within milliseconds, and its memory never shrinks, so that none is kept.

async function loadDracoDecoder(): Promise<unknown> {
  const { default: draco3d } = await import('draco3dgltf');
  return draco3d.createDecoderModule();
}

async function loadDracoEncoder(): Promise<unknown> {
  const { default: draco3d } = await import('draco3dgltf');
  return draco3d.createEncoderModule();
}
