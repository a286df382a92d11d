import {
  assertRootedPath,
  fileNameOf,
  isNotFoundError,
  joinRootedPath,
  parentPathOf,
} from '@zorlen/core';
import type { FileSystemProvider } from '@zorlen/types';
import { extractReferencedGltfUris, resolveGltfUri } from './gltf-references.ts';

/** How much of a folder is read in case that a format library asks for it. A model has to name larger files. */
const MAX_NEIGHBOUR_BYTES = 256 * 1024 ** 2;

/** The files of a model, in memory. */
export interface ImportFileInventory {
  readonly entryBytes: Uint8Array;
  /** Rooted paths of all files that were read, sorted. */
  readonly resolved: readonly string[];
  /** The files that the model refers to in vain, sorted. */
  readonly unresolved: readonly string[];
  /** Answers libraries that can't wait for a file. It knows neighbours by their names, and others by their URIs. */
  readonly resolver: {
    exists(name: string): boolean;
    readFile(name: string): Uint8Array;
  };
}

/** Reads a model and its neighbours for libraries that ask for files by their names and can't wait. */
export async function createImportFileInventory(
  filesystem: Pick<FileSystemProvider, 'readdir' | 'stat' | 'readFile'>,
  entry: string,
): Promise<ImportFileInventory> {
  const entryPath = assertRootedPath(entry);
  const files = await readNeighbours(filesystem, entryPath);
  const entryBytes = files.get(entryPath) ?? (await filesystem.readFile(entryPath));
  files.set(entryPath, entryBytes);
  const named = new Map(Array.from(files, ([path, bytes]) => [fileNameOf(path), bytes]));

  const unresolved = new Set<string>();
  const isGltf = /\.(?:gltf|glb)$/i.test(entryPath);
  const uris = isGltf ? extractReferencedGltfUris(entryBytes) : [];
  for (const uri of uris) {
    const path = resolveGltfUri(uri, entryPath);
    const bytes = files.get(path) ?? (await readIfThere(filesystem, path));
    if (!bytes) {
      unresolved.add(path);
      continue;
    }
    files.set(path, bytes);
    named.set(uri, bytes);
  }
  return {
    entryBytes,
    resolved: [...files.keys()].toSorted(),
    unresolved: [...unresolved].toSorted(),
    resolver: {
      exists: (name) => named.has(name),
      readFile(name) {
        const bytes = named.get(name);
        if (!bytes) throw new Error(`File not found: ${name}`);
        return bytes;
      },
    },
  };
}

/** The files of the entry's folder, as far as there is room for them. */
async function readNeighbours(
  filesystem: Pick<FileSystemProvider, 'readdir' | 'stat' | 'readFile'>,
  entryPath: string,
): Promise<Map<string, Uint8Array>> {
  const folder = parentPathOf(entryPath);
  const files = new Map<string, Uint8Array>();
  let room = MAX_NEIGHBOUR_BYTES;
  for (const name of (await filesystem.readdir(folder)).toSorted()) {
    const path = assertRootedPath(joinRootedPath(folder, name));
    const stat = await unlessMissing(filesystem.stat(path));
    if (stat?.type !== 'file' || stat.size > room) continue;
    const bytes = await readIfThere(filesystem, path);
    if (!bytes) continue;
    files.set(path, bytes);
    room -= bytes.length;
  }
  return files;
}

function readIfThere(
  filesystem: Pick<FileSystemProvider, 'readFile'>,
  path: string,
): Promise<Uint8Array | undefined> {
  return unlessMissing(filesystem.readFile(path));
}

async function unlessMissing<Found>(finding: Promise<Found>): Promise<Found | undefined> {
  try {
    return await finding;
  } catch (error) {
    if (isNotFoundError(error)) return undefined;
    throw error;
  }
}
