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
    return new DocumentModel(document);
  } catch (cause) {
    if (!isStumble(cause)) throw cause;
    throw new Error(`${file.name} is damaged, or no glTF 2.0 file`, { cause });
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
