import { assertRootedPath, isPlainRecord, joinRootedPath, parentPathOf } from '@zorlen/core';
import { FileSystemError } from '@zorlen/filesystem/client';

/** The URIs of the files that a glTF needs beside itself, as they stand there. */
export function extractReferencedGltfUris(json: string): string[] {
  const gltf = parseRecord(json);
  return [gltf['buffers'], gltf['images']].flatMap((entries) =>
    Array.isArray(entries) ? entries.flatMap(externalUriOf) : [],
  );
}

function parseRecord(json: string): Readonly<Record<string, unknown>> {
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
