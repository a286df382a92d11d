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

/** Reads a whole file. */
export function _readFile(path: string, what: string): Uint8Array {
  return _withFiles(what, (fs) => fs.readFileSync(path));
}

export function _writeFile(path: string, contents: Uint8Array | string, what: string): void {
  _withFiles(what, (fs) => fs.writeFileSync(path, contents));
}

/** Models that Qiv shows may be anybody's, so they run without access to files. */
export function _withFiles<Result>(what: string, use: (fs: FileSystem) => Result): Result {
  const fs = _fs();
  try {
    return use(fs);
  } catch (error) {
    if (codeOf(error) !== 'ERR_ACCESS_DENIED') throw error;
    throw new Error(
      `${what}: this model runs without access to files. Import a file's bytes instead, as in "import bytes from './part.smb'", and read them with a function such as fromSmb; write files with Export`,
      { cause: error },
    );
  }
}
