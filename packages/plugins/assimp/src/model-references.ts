import { fileNameOfUri } from '@zorlen/gltf';
import { readGltfReferences, resolveGltfUri } from '@zorlen/gltf/import-files';
import type { Companions } from './companions.ts';
import { toPlainText } from './reading/encodings.ts';
import { parseMtl, texturesOf } from './reading/mtl.ts';
import { TextScanner } from './reading/text-scanner.ts';

/** Whether models of this format can refer to other files. The others, such as large scans, needn't be read for that. */
export function canRefer(entryPath: string): boolean {
  const format = formatOf(entryPath);
  return format === 'obj' || isGltf(format) || formatsWithPictures.has(format);
}

/** Looks for the files that a model refers to, so that it is read again when one of them changes. */
export async function findReferences(
  entryPath: string,
  bytes: Uint8Array,
  companions: Companions,
): Promise<void> {
  const format = formatOf(entryPath);
  const names =
    format === 'obj'
      ? await texturesOfObj(bytes, companions)
      : isGltf(format)
        ? namesInGltf(bytes, entryPath)
        : pictureNamesIn(bytes);
  for (const name of names) await companions.find(name);
}

/** Without its buffers there is no model, so that they have to lie in the project. Pictures may lie anywhere. */
function namesInGltf(bytes: Uint8Array, entryPath: string): string[] {
  const { buffers, pictures } = readGltfReferences(bytes);
  return [
    ...buffers.map((uri) => `/${resolveGltfUri(uri, entryPath)}`),
    ...pictures.map(fileNameOfUri),
  ];
}

function isGltf(format: string): boolean {
  return format === 'gltf' || format === 'glb';
}

function formatOf(path: string): string {
  return path.slice(path.lastIndexOf('.') + 1).toLowerCase();
}

async function texturesOfObj(bytes: Uint8Array, companions: Companions): Promise<string[]> {
  const names: string[] = [];
  for (const library of materialLibrariesOf(bytes)) {
    for (const entry of parseMtl(await companions.read(library)).values()) {
      names.push(...Object.values(texturesOf(entry)));
    }
  }
  return names;
}

function materialLibrariesOf(content: Uint8Array): string[] {
  const bytes = toPlainText(content);
  const keyword = 'mtllib';
  const file = asBuffer(bytes);
  const names: string[] = [];
  for (let at = file.indexOf(keyword); at >= 0; at = file.indexOf(keyword, at + 1)) {
    const isStatement = at === 0 || file[at - 1]! <= 32;
    if (isStatement) names.push(new TextScanner(bytes, at + keyword.length).restOfLine());
  }
  return names;
}

const formatsWithPictures = new Set(['3ds', 'dae', 'fbx', 'lwo', 'usda', 'wrl']);
const LONGEST_NAME = 260; // characters, with its folders

/** In most formats names stand as they are, between quotation marks, tags or bytes that are no text. */
function pictureNamesIn(bytes: Uint8Array): string[] {
  const text = asBuffer(bytes).toString('latin1');
  const names = new Set<string>();
  for (const { index, 0: extension } of text.matchAll(/\.(?:png|jpe?g|bmp|tga)/gi)) {
    const end = index + extension.length;
    const start = Math.max(0, index - LONGEST_NAME);
    const [name = ''] = /[^\0-\x1f"'<>|*?]*$/.exec(text.slice(start, end)) ?? [];
    names.add(Buffer.from(name, 'latin1').toString());
  }
  return [...names];
}

function asBuffer({ buffer, byteOffset, byteLength }: Uint8Array): Buffer {
  return Buffer.from(buffer, byteOffset, byteLength);
}
