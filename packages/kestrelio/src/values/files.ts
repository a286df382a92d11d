import { isAbsolute } from 'node:path';
import { codeOf } from '@zorlen/core';

type FileSystem = typeof import('node:fs');

/** The bytes of any buffer or view, over the same memory. Nothing for other values. */
export function _asBytes(value: unknown): Uint8Array | null {
  if (value instanceof Uint8Array) return value;
  if (ArrayBuffer.isView(value)) {
    return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  }
  const isShared = typeof SharedArrayBuffer === 'function' && value instanceof SharedArrayBuffer;
  return value instanceof ArrayBuffer || isShared ? new Uint8Array(value) : null;
}

/** The files of the project whose model runs, by paths that count from its folder. */
export interface ProjectFiles {
  readFile(path: string): Uint8Array;
  writeFile(path: string, contents: Uint8Array | string): void;
}

let projectFiles: ProjectFiles | null = null;

/** Models that Qiv shows reach no other files, and get these from the plug-in that runs them. */
export function _useProjectFiles(files: ProjectFiles | null): void {
  projectFiles = files;
}

/** Absolute paths lead to the disk, where the host may read little more than this library's own files. */
export function _isInProject(path: unknown): path is string {
  return projectFiles !== null && typeof path === 'string' && !isAbsolute(path);
}

/** Reads a whole file. */
export function _readFile(path: string, what: string): Uint8Array {
  return _isInProject(path)
    ? projectFiles!.readFile(path)
    : _withFiles(what, (fs) => fs.readFileSync(path));
}

export function _writeFile(path: string, contents: Uint8Array | string, what: string): void {
  if (_isInProject(path)) projectFiles!.writeFile(path, contents);
  else _withFiles(what, (fs) => fs.writeFileSync(path, contents));
}

const inMemory =
  'toStep, fromStep, toStl, fromStl, toGlb, toGltf, toObj, toDxf, fromDxf, toSmb, fromSmb, toSmp, fromSmp, toUsd, fromUsd';

/** Node.js's files, looked up only when they are needed: pages have none. */
export function _fs(): FileSystem {
  const { process } = globalThis as { readonly process?: Partial<NodeJS.Process> };
  const fs = process?.getBuiltinModule?.('node:fs');
  if (fs) return fs;
  throw new Error(
    `reading and writing files needs the file system of Node.js 22.3 or later; these work in memory: ${inMemory}`,
  );
}

export function _withFiles<Result>(what: string, use: (fs: FileSystem) => Result): Result {
  const fs = _fs();
  try {
    return use(fs);
  } catch (error) {
    if (codeOf(error) !== 'ERR_ACCESS_DENIED') throw error;
    throw new Error(
      `${what}: a model reaches only the files of its project: copy others there, and give paths that count from the project's folder, such as "parts/motor.step"`,
      { cause: error },
    );
  }
}
