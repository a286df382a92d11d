import type { Document, JSONDocument } from '@gltf-transform/core';
import { messageOf } from '@zorlen/core';
import { readGlbChunks, fileNameOfUri } from '@zorlen/gltf';
import {
  createKernelError,
  createKernelSuccess,
  type ExportFile,
  type KernelFailure,
  type TranscodeRequest,
  type TranscodeResult,
} from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { compressMeshes, readDecompressed } from './draco.ts';
import { createFileResolverIo, type FileResolverIo } from './file-resolver-io.ts';
import type { GltfOptions } from './options.ts';
import { hasTopologyMetadata } from './topology-metadata.ts';

/** Whatever is wrong with the files is a result, not a throw. */
export async function transcodeGltf(request: TranscodeRequest): Promise<TranscodeResult> {
  if (request.files.length === 0) return refuse('No input files provided for transcoding');
  try {
    return await convert(request);
  } catch (error) {
    return refuse(messageOf(error) || 'glTF transcoding failed');
  }
}

function refuse(message: string): KernelFailure {
  return createKernelError([{ message, code: 'RUNTIME', type: 'runtime', severity: 'error' }]);
}

async function convert(request: TranscodeRequest): Promise<TranscodeResult> {
  const { to, options = {} } = request;
  const { io, jsonDocument } = await parseInput(request);
  const document = await readDecompressed(io, jsonDocument);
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

async function parseInput({
  from,
  files,
}: TranscodeRequest): Promise<{ io: FileResolverIo; jsonDocument: JSONDocument }> {
  const isGlb = from === 'glb';
  const model = files.find(({ name }) => !isGlb && name.toLowerCase().endsWith('.gltf'));
  const { name, bytes } = model ?? files[0]!;
  if (isGlb && !readGlbChunks(bytes)) throw new Error(`${name} is no GLB file`);
  const io = createFileResolverIo(new Map(files.map((file) => [file.name, file.bytes])));
  return { io, jsonDocument: await io.readAsJSON(name) };
}

async function writeGlb(io: FileResolverIo, document: Document): Promise<ExportFile> {
  if (document.getRoot().listBuffers().length > 1) {
    const { unpartition } = await import('@gltf-transform/functions');
    await document.transform(unpartition()); // a GLB has room for one buffer
  }
  return createExportFile('glb', 'model.glb', await io.writeBinary(document));
}

async function writeGltf(io: FileResolverIo, document: Document): Promise<ExportFile[]> {
  const { json, resources } = await io.writeJSON(document);
  const text = new TextEncoder().encode(JSON.stringify(json, undefined, 2));
  return [
    createExportFile('gltf', 'model.gltf', text),
    ...Object.entries(resources).map(([name, bytes]) =>
      createExportFile(name.slice(name.lastIndexOf('.') + 1), fileNameOfUri(name), bytes.slice()),
    ),
  ];
}
