import type { Document } from '@gltf-transform/core';
import { fileNameOfUri, isGlb } from '@zorlen/gltf';
import { extractReferencedGltfUris } from '@zorlen/gltf/import-files';
import { readModel } from '@zorlen/gltf-plugin/read-model';
import type { NamedFile, ResolveFile } from '../backend/contract.ts';
import { DocumentModel } from './document-model.ts';

/** Reads a GLB or glTF with the files that it names. Those of its pictures may be missing. */
export async function readGltf(file: NamedFile, resolve: ResolveFile): Promise<DocumentModel> {
  const files = [file];
  for (const uri of new Set(extractReferencedGltfUris(file.bytes))) {
    const name = fileNameOfUri(uri);
    const bytes = await resolve(name);
    if (bytes) files.push({ name, bytes });
  }
  const from = isGlb(file.bytes) ? 'glb' : 'gltf';
  try {
    const { document } = await readModel({ from, files, mayLackPictures: true });
    assertSound(file.name, document);
    return new DocumentModel(document);
  } catch (cause) {
    if (!isStumble(cause)) throw cause;
    const isOld = /"version"\s*:\s*"1\./.test(new TextDecoder().decode(file.bytes));
    throw new Error(
      isOld
        ? `${file.name} is a glTF 1.0 file, which is too old. Save it as glTF 2.0`
        : `${file.name} is damaged, or no glTF 2.0 file`,
      { cause },
    );
  }
}

/** Whoever shows or measures the model counts on corners that are somewhere. */
function assertSound(name: string, document: Document): void {
  const primitives = document
    .getRoot()
    .listMeshes()
    .flatMap((mesh) => mesh.listPrimitives());
  const places = new Set(primitives.map((one) => one.getAttribute('POSITION')?.getArray()));
  if (![...places].every((values) => values?.every(Number.isFinite) ?? true)) {
    throw new Error(`${name} is damaged: some corners of its shapes are nowhere`);
  }
  for (const primitive of primitives) {
    const count = primitive.getAttribute('POSITION')?.getCount() ?? 0;
    const corners = primitive.getIndices()?.getArray();
    if (corners?.some((corner) => corner >= count)) {
      throw new Error(`${name} is damaged: it has a triangle at a vertex that it lacks`);
    }
  }
}

/** The library looks at little beforehand, so that a file of version 1 fails with "images is not iterable". */
function isStumble(error: unknown): boolean {
  return (
    error instanceof TypeError ||
    error instanceof SyntaxError ||
    (error instanceof RangeError && error.message.includes('typed array length'))
  );
}
