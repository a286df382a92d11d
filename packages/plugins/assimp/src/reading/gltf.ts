import { fileNameOfUri } from '@zorlen/gltf';
import { extractReferencedGltfUris } from '@zorlen/gltf/import-files';
import { readModel } from '@zorlen/gltf-plugin/read-model';
import type { NamedFile, ResolveFile } from '../backend/contract.ts';
import { DocumentModel } from './document-model.ts';

export async function readGlb(file: NamedFile): Promise<DocumentModel> {
  const { document } = await readModel({ from: 'glb', files: [file] });
  return new DocumentModel(document);
}

export async function readGltf(file: NamedFile, resolve: ResolveFile): Promise<DocumentModel> {
  const files = [file];
  for (const uri of new Set(extractReferencedGltfUris(new TextDecoder().decode(file.bytes)))) {
    const name = fileNameOfUri(uri);
    const bytes = await resolve(name);
    if (bytes) files.push({ name, bytes });
  }
  const { document } = await readModel({ from: 'gltf', files });
  return new DocumentModel(document);
}
