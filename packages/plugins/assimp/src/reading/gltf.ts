import { fileNameOfUri } from '@zorlen/gltf';
import { extractReferencedGltfUris } from '@zorlen/gltf/import-files';
import { readModel } from '@zorlen/gltf-plugin/read-model';
import type { NamedFile, ResolveFile } from '../backend/contract.ts';
import { DocumentModel } from './document-model.ts';

export function readGlb(file: NamedFile): Promise<DocumentModel> {
  return readDocument('glb', [file]);
}

export async function readGltf(file: NamedFile, resolve: ResolveFile): Promise<DocumentModel> {
  const files: [NamedFile, ...NamedFile[]] = [file];
  for (const uri of new Set(extractReferencedGltfUris(new TextDecoder().decode(file.bytes)))) {
    const name = fileNameOfUri(uri);
    const bytes = await resolve(name);
    if (bytes) files.push({ name, bytes });
  }
  return readDocument('gltf', files);
}

async function readDocument(
  from: string,
  files: readonly [NamedFile, ...NamedFile[]],
): Promise<DocumentModel> {
  try {
    const { document } = await readModel({ from, files });
    return new DocumentModel(document);
  } catch (cause) {
    if (!isStumble(cause)) throw cause;
    throw new Error(`${files[0].name} is damaged, or no glTF 2.0 file`, { cause });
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
