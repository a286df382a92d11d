/*
 * Reads glTF documents that may be compressed with Draco or Meshopt, and sets documents up for
 * Draco compression on writing. The codecs are imported when a document needs them and are
 * registered with the caller's `io`, which does the actual decoding and encoding.
 */
import type { Document, JSONDocument, PlatformIO } from '@gltf-transform/core';
import { EXTMeshoptCompression, KHRDracoMeshCompression } from '@gltf-transform/extensions';
import type { DracoOptions } from '@gltf-transform/functions';

const draco3d: string = KHRDracoMeshCompression.EXTENSION_NAME;
const meshopt: string = EXTMeshoptCompression.EXTENSION_NAME;

/** Gives a document that is written without compression. */
export async function readDecompressed(io: PlatformIO, source: JSONDocument): Promise<Document> {
  const { extensionsUsed = [] } = source.json;
  // Decoders have to be registered before `readJSON`, which unpacks the meshes. A file that
  // doesn't list an extension costs no loading of its codec.
  if (extensionsUsed.includes(draco3d)) {
    io.registerDependencies({ 'draco3d.decoder': await loadDracoDecoder() });
  }
  if (extensionsUsed.includes(meshopt)) {
    const { MeshoptDecoder } = await import('meshoptimizer/decoder');
    // The decoder is WebAssembly and can't be used before this has settled.
    await MeshoptDecoder.ready;
    io.registerDependencies({ 'meshopt.decoder': MeshoptDecoder });
  }
  const document = await io.readJSON(source);
  for (const extension of document.getRoot().listExtensionsUsed()) {
    // The data is unpacked by now; an extension left in the document would have it compressed
    // again on writing.
    if ([draco3d, meshopt].includes(extension.extensionName)) extension.dispose();
  }
  return document;
}

/** Has the meshes compressed when the document is written. */
export async function compressMeshes(
  io: PlatformIO,
  document: Document,
  settings: DracoOptions,
): Promise<void> {
  const { draco } = await import('@gltf-transform/functions');
  // This only marks the document and keeps the settings. The encoding happens when `io` writes, so
  // the same `io` has to be used for that.
  await document.transform(draco(settings));
  io.registerDependencies({ 'draco3d.encoder': await loadDracoEncoder() });
}

// A Draco codec starts within milliseconds, and its memory never shrinks, so that none is kept.

async function loadDracoDecoder(): Promise<unknown> {
  const { default: draco3d } = await import('draco3dgltf');
  return draco3d.createDecoderModule();
}

/**
 * Loaded apart from the decoder, so that reading alone never starts an encoder.
 */
async function loadDracoEncoder(): Promise<unknown> {
  const { default: draco3d } = await import('draco3dgltf');
  return draco3d.createEncoderModule();
}
