/*
 * Converts a model's files into one GLB, or into a glTF and its resources. `transcodeGltf` guards
 * `convert`, which reads the model free of compression, compresses its meshes only on request and
 * passes the document to one of two writers. The `io` that read the document also serves
 * compression and writing. Topology has to be looked for before compression, which would lose it.
 */
import type { Document } from '@gltf-transform/core';
import { fileNameOfUri } from '@zorlen/gltf';
import {
  createKernelError,
  createKernelSuccess,
  type ExportFile,
  type KernelFailure,
  type TranscodeRequest,
  type TranscodeResult,
} from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { compressMeshes } from './compression.ts';
import type { FileResolverIo } from './file-resolver-io.ts';
import type { GltfOptions } from './options.ts';
import { readModel } from './read-model.ts';
import { hasTopologyMetadata } from './topology-metadata.ts';

/** Whatever is wrong with the files is a result, not a throw. */
export async function transcodeGltf(request: TranscodeRequest): Promise<TranscodeResult> {
  // The reader falls back on the first file, so an empty list has to stop here.
  if (request.files.length === 0) return refuse('No input files provided for transcoding');
  try {
    // Without `await`, a rejection would slip past the `catch` and reach the caller.
    return await convert(request);
  } catch (error) {
    return refuse((error as Error).message || 'glTF transcoding failed');
  }
}

function refuse(message: string): KernelFailure {
  return createKernelError([{ message, code: 'RUNTIME', type: 'runtime', severity: 'error' }]);
}

async function convert(request: TranscodeRequest): Promise<TranscodeResult> {
  // Without options `compression` is undefined, and the meshes stay uncompressed.
  const { to, options = {} } = request;
  const { io, document } = await readModel(request);
  const { compression, ...settings } = options as GltfOptions;
  if (compression === 'draco') {
    if (hasTopologyMetadata(document)) return topologyWouldBeLost;
    await compressMeshes(io, document, settings);
  }
  return createKernelSuccess(
    to === 'glb' ? [await writeGlb(io, document)] : await writeGltf(io, document),
  );
}

const topologyWouldBeLost = createKernelError([
  {
    message: 'Draco compression cannot preserve Qiv topology metadata. Export without topology.',
    code: 'RUNTIME_CONTENT_UNSUPPORTED',
    type: 'runtime',
    severity: 'error',
    details: { operation: 'transcode', content: 'includeTopology', codec: 'draco' },
  },
]);

async function writeGlb(io: FileResolverIo, document: Document): Promise<ExportFile> {
  if (document.getRoot().listBuffers().length > 1) {
    const { unpartition } = await import('@gltf-transform/functions');
    await document.transform(unpartition()); // a GLB has room for one buffer
  }
  return createExportFile('glb', 'model.glb', await io.writeBinary(document));
}

async function writeGltf(io: FileResolverIo, document: Document): Promise<ExportFile[]> {
  // Resources are keyed by uri. `My%20strip.bin` becomes a file of format `bin` named `My
  // strip.bin`, while the JSON keeps the encoded form.
  const { json, resources } = await io.writeJSON(document);
  const text = new TextEncoder().encode(JSON.stringify(json, undefined, 2));
  return [
    createExportFile('gltf', 'model.gltf', text),
    ...Object.entries(resources).map(([name, bytes]) =>
      createExportFile(name.slice(name.lastIndexOf('.') + 1), fileNameOfUri(name), bytes.slice()),
    ),
  ];
}
