import type { Document, JSONDocument } from '@gltf-transform/core';
import { EXTMeshGPUInstancing } from '@gltf-transform/extensions';
import { fileNameOfUri, isGlb, readGlbChunks } from '@zorlen/gltf';
import { readDecompressed } from './draco.ts';
import { createFileResolverIo, type FileResolverIo } from './file-resolver-io.ts';

export interface ModelFiles {
  readonly from: string;
  /** The model, and what it refers to by name. */
  readonly files: readonly { readonly name: string; readonly bytes: Uint8Array }[];
}

/** Reads a GLB or glTF whole, without compression, and with a node for each copy of a repeated shape. */
export async function readModel(
  source: ModelFiles,
): Promise<{ readonly io: FileResolverIo; readonly document: Document }> {
  const { io, jsonDocument } = await parseInput(source);
  const document = await readDecompressed(io, jsonDocument);
  if (jsonDocument.json.extensionsUsed?.includes(EXTMeshGPUInstancing.EXTENSION_NAME)) {
    const { uninstance } = await import('@gltf-transform/functions');
    await document.transform(uninstance()); // few formats and programs have such copies
  }
  return { io, document };
}

async function parseInput({
  from,
  files,
}: ModelFiles): Promise<{ io: FileResolverIo; jsonDocument: JSONDocument }> {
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
