import { assertRootedPath, isPlainRecord, joinRootedPath, parentPathOf } from '@zorlen/core';
import { FileSystemError } from '@zorlen/filesystem/errors';
import { isGlb, readGlbChunks } from '../glb-chunks.ts';

/** The URIs of the files that a glTF or GLB needs beside itself, as they stand there. */
export function extractReferencedGltfUris(model: string | Uint8Array): string[] {
  const { buffers, pictures } = readGltfReferences(model);
  return [...buffers, ...pictures];
}

/** The same URIs, and which of them a model can be shown without. */
export function readGltfReferences(model: string | Uint8Array): {
  readonly buffers: readonly string[];
  readonly pictures: readonly string[];
} {
  const gltf = parseRecord(model);
  const urisIn = (entries: unknown) =>
    Array.isArray(entries) ? entries.flatMap(externalUriOf) : [];
  return { buffers: urisIn(gltf['buffers']), pictures: urisIn(gltf['images']) };
}

function parseRecord(model: string | Uint8Array): Readonly<Record<string, unknown>> {
  if (typeof model !== 'string' && isGlb(model)) return readGlbChunks(model)?.json ?? {};
  const json = typeof model === 'string' ? model : new TextDecoder().decode(model);
  try {
    const value: unknown = JSON.parse(json);
    return isPlainRecord(value) ? value : {};
  } catch {
    return {}; // whoever reads the model tells what is wrong with it
  }
}

function externalUriOf(entry: unknown): string[] {
  const uri = isPlainRecord(entry) ? entry['uri'] : undefined;
  return typeof uri === 'string' && !uri.startsWith('data:') ? [uri] : [];
}

/** The rooted path that a glTF means by a URI. Those that lead out of the project are refused. */
export function resolveGltfUri(uri: string, entryPath: string): string {
  if (/[\\?#]|^\/\/|^[a-z][a-z\d+.-]*:/i.test(uri)) {
    throw invalidArgument(`Unsupported glTF filesystem URI: ${JSON.stringify(uri)}`);
  }
  let path: string;
  try {
    path = decodeURIComponent(uri);
  } catch (cause) {
    throw invalidArgument(`Malformed glTF filesystem URI: ${JSON.stringify(uri)}`, { cause });
  }
  return path.startsWith('/')
    ? assertRootedPath(path.slice(1))
    : assertRootedPath(joinRootedPath(parentPathOf(entryPath), path));
}

function invalidArgument(message: string, options?: ErrorOptions): FileSystemError {
  return new FileSystemError('EINVAL', message, options);
}
