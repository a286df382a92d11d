import type { Document, GLTF, JSONDocument } from '@gltf-transform/core';
import { EXTMeshGPUInstancing, KHRMeshQuantization } from '@gltf-transform/extensions';
import { fileNameOfUri, isGlb, readGlbChunks, writeGlbJson } from '@zorlen/gltf';
import { readDecompressed } from './compression.ts';
import { createFileResolverIo, type FileResolverIo } from './file-resolver-io.ts';

export interface ModelFiles {
  readonly from: string;
  /** The model, and what it refers to by name. */
  readonly files: readonly { readonly name: string; readonly bytes: Uint8Array }[];
  /** Whether the model is wanted without pictures that aren't there. Otherwise it can't be read then. */
  readonly mayLackPictures?: boolean;
}

/** Reads a GLB or glTF whole, without compression, and with a node for each copy of a repeated shape. */
export async function readModel(
  source: ModelFiles,
): Promise<{ readonly io: FileResolverIo; readonly document: Document }> {
  const { io, jsonDocument } = await parseInput(source);
  const document = await readDecompressed(io, jsonDocument);
  for (const texture of document.getRoot().listTextures()) {
    if (!texture.getImage()) texture.dispose();
  }
  const { extensionsUsed = [] } = jsonDocument.json;
  if (extensionsUsed.includes(EXTMeshGPUInstancing.EXTENSION_NAME)) {
    const { uninstance } = await import('@gltf-transform/functions');
    await document.transform(uninstance()); // few formats and programs have such copies
  }
  if (extensionsUsed.includes(KHRMeshQuantization.EXTENSION_NAME)) {
    const { dequantize } = await import('@gltf-transform/functions');
    await document.transform(dequantize()); // nor do they take whole numbers for places
  }
  return { io, document };
}

async function parseInput({
  from,
  files,
  mayLackPictures = false,
}: ModelFiles): Promise<{ io: FileResolverIo; jsonDocument: JSONDocument }> {
  const model = files.find(({ name }) => from !== 'glb' && name.toLowerCase().endsWith('.gltf'));
  const { name, bytes } = model ?? files[0]!;
  const contents = new Map(files.map((file) => [file.name, file.bytes]));
  if (from === 'glb') contents.set(name, alignedGlb(name, bytes));
  const io = createFileResolverIo(contents).setStrictResources(!mayLackPictures);
  const jsonDocument = await io.readAsJSON(name);
  assertWholeBuffers(jsonDocument);
  return { io, jsonDocument };
}

// Where bytes are missing, the library only tells that some array has an invalid length.

/** Gives a whole GLB whose chunks begin at multiples of four bytes, which older programs didn't see to. */
function alignedGlb(name: string, bytes: Uint8Array): Uint8Array {
  const headerLength = 12;
  if (bytes.length >= headerLength && isGlb(bytes)) {
    const words = new DataView(bytes.buffer, bytes.byteOffset);
    if (words.getUint32(4, true) === 1) {
      throw new Error(`${name} is a glTF 1.0 file, which is too old. Save it as glTF 2.0`);
    }
    assertWhole(name, bytes, words.getUint32(8, true));
  }
  const chunks = readGlbChunks(bytes);
  if (!chunks) throw new Error(`${name} is no GLB file`);
  const { bin } = chunks;
  const isAligned = !bin || (bin.byteOffset - bytes.byteOffset) % 4 === 0;
  return isAligned ? bytes : writeGlbJson(bytes, chunks.json as unknown as GLTF.IGLTF);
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
