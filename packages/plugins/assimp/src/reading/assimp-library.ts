/*
 * Converts a model with assimpjs to a GLB, gathers the pictures that the GLB names and reads it
 * all into a glTF document. The document is then mended: nodes get more exact matrices, made-up
 * names are cleared, and textures get the type that their bytes show or are removed. Node matrices
 * come from up to two sources, of which the later overrules the earlier.
 */
import type { Node } from '@gltf-transform/core';
import { readGlbJson, type Frame } from '@zorlen/gltf';
import { readModel } from '@zorlen/gltf-plugin/read-model';
import loadAssimp from 'assimpjs';
import type { NamedFile, ResolveFile } from '../backend/contract.ts';
import { DocumentModel } from './document-model.ts';
import { toUtf8 } from './encodings.ts';
import { placeNodes } from './leaning-nodes.ts';
import type { Matrix } from './matrices.ts';
import { imageTypeOf, toGltfPicture } from './pictures.ts';
import { matricesInJson, mayLosePlaces } from './small-transforms.ts';
import { unreadableFile } from './unreadable-file.ts';

/** Has the Open Asset Import Library read a file. Its own outcome is a GLB that names pictures beside it. */
export async function readByAssimp(
  { name, bytes }: NamedFile,
  resolve: ResolveFile,
  frame?: Frame,
): Promise<DocumentModel> {
  const content = toUtf8(bytes);
  const library = await loadAssimp({ print: () => undefined, printErr: () => undefined });
  const convertTo = (format: 'glb2' | 'assjson'): Uint8Array => {
    // The library is told that no other file exists, so it works from this content alone. Pictures
    // are resolved afterwards, from the GLB.
    const result = library.ConvertFile(
      name,
      format,
      content,
      () => false,
      () => new Uint8Array(),
    );
    if (!result.IsSuccess()) throw unreadableFile({ name, bytes: content });
    return new Uint8Array(result.GetFile(0).GetContent());
  };
  const glb = convertTo('glb2');
  const files: NamedFile[] = [{ name: 'model.glb', bytes: glb }];
  for (const { uri } of readGlbJson(glb).images ?? []) {
    if (uri === undefined) continue;
    const file = await resolve(uri);
    const picture = file && (await toGltfPicture(uri, file));
    // A picture that can't be had still gets an entry, with no bytes. Its texture is then dropped
    // below, where no image type is found.
    files.push({ name: uri, bytes: picture?.data ?? new Uint8Array() });
  }
  const { document } = await readModel({ from: 'glb', files });
  const root = document.getRoot();
  const matrices = mayLosePlaces(name, content)
    ? matricesInJson(document, convertTo('assjson')) // reads the file once more
    : new Map<Node, Matrix>();
  const nodes = root.listNodes();
  // The index links both lists, so this must run while the document's nodes are still in the order
  // of the GLB's JSON.
  for (const [index, { matrix }] of (readGlbJson(glb).nodes ?? []).entries()) {
    if (matrix) matrices.set(nodes[index]!, matrix); // with more digits
  }
  placeNodes(document, matrices);
  for (const named of [...root.listNodes(), ...root.listMeshes()]) {
    if (/^<.*>$|^node(?:_\d+)?$/.test(named.getName())) named.setName(''); // the library made it up
  }
  for (const texture of root.listTextures()) {
    const mimeType = imageTypeOf(texture.getImage() ?? new Uint8Array());
    if (mimeType) texture.setMimeType(mimeType);
    else texture.dispose();
  }
  return new DocumentModel(document, frame);
}
