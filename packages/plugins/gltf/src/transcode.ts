import type { Document, JSONDocument } from '@gltf-transform/core';
import { fileNameOfUri, isGlb, readGlbChunks } from '@zorlen/gltf';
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
    return refuse((error as Error).message || 'glTF transcoding failed');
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
  const model = files.find(({ name }) => from !== 'glb' && name.toLowerCase().endsWith('.gltf'));
  const { name, bytes } = model ?? files[0]!;
  if (from === 'glb') assertWholeGlb(name, bytes);
  const io = createFileResolverIo(new Map(files.map((file) => [file.name, file.bytes])));
  const jsonDocument = await io.readAsJSON(name);
  assertWholeBuffers(jsonDocument);
  return { io, jsonDocument };
}

// Where bytes are missing, the library only tells that some array has an invalid length.

function assertWholeGlb(name: string, bytes: Uint8Array): void {
  const headerLength = 12;
  if (bytes.length >= headerLength && isGlb(bytes)) {
    assertWhole(name, bytes, new DataView(bytes.buffer, bytes.byteOffset).getUint32(8, true));
  }
  if (!readGlbChunks(bytes)) throw new Error(`${name} is no GLB file`);
}

function assertWholeBuffers({ json, resources }: JSONDocument): void {
  for (const { uri = '', byteLength } of json.buffers ?? []) {
    const bytes = resources[uri];
    if (bytes) assertWhole(fileNameOfUri(uri), bytes, byteLength);
  }
}

function assertWhole(name: string, { length }: Uint8Array, wholeLength: number): void {
  if (length >= wholeLength) return;
  throw new Error(`${name} is cut off: only ${length} of its ${wholeLength} bytes are there`);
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
