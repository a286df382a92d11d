/*
 * Checks the path and size that a worker states for a file, then reads exactly that many bytes and
 * removes the file, also when reading fails. A file that is refused before the reading is left in
 * place.
 */
import { open, lstat, realpath, unlink } from 'node:fs/promises';
import { resolve } from 'node:path';
import { liesWithin } from '@zorlen/filesystem/location';

/** A file that a worker has written for its session. */
export interface NativeArtifact {
  readonly artifactPath: string;
  readonly byteLength: number;
}

/** Reads a worker's file and removes it. The worker runs foreign code, so it is believed nothing. */
export async function readArtifactFile(
  { artifactPath, byteLength }: NativeArtifact,
  options: {
    readonly folder: string;
    readonly maxBytes: number;
    readonly sessionName: string;
  },
): Promise<Uint8Array<ArrayBuffer>> {
  const { folder, maxBytes, sessionName } = options;
  const path = resolve(folder, artifactPath);
  // This looks at the path alone, so something like ../secret is refused before the disk is
  // touched.
  if (!liesWithin(path, resolve(folder))) {
    throw new Error(`${sessionName} returned an artifact outside its private directory.`);
  }
  const invalid = `${sessionName} returned an invalid artifact file.`;
  // lstat doesn't follow a link at the end of the path, and the real paths reveal links among the
  // folders before it.
  const [status, realPath, realFolder] = await Promise.all([
    lstat(path),
    realpath(path),
    realpath(folder),
  ]).catch((cause: unknown) => {
    throw new Error(invalid, { cause });
  });
  if (!status.isFile() || !liesWithin(realPath, realFolder)) throw new Error(invalid);
  if (status.size !== byteLength || byteLength > maxBytes) {
    throw new Error(`${sessionName} returned an artifact with an invalid size.`);
  }
  try {
    const bytes = await readExactly(realPath, byteLength);
    if (!bytes) throw new Error(`${sessionName} artifact changed while it was being read.`);
    return bytes;
  } finally {
    await unlink(realPath).catch(() => undefined);
  }
}

/** The file's bytes, or undefined when it has another length by now. */
async function readExactly(path: string, length: number) {
  const file = await open(path);
  try {
    const bytes = new Uint8Array(length);
    let filled = 0;
    while (filled < length) {
      // A read may bring fewer bytes than asked for. None at all means that the file has become
      // shorter.
      const { bytesRead } = await file.read(bytes, filled);
      if (bytesRead === 0) return undefined;
      filled += bytesRead;
    }
    // One more byte would mean that the file has grown.
    const { bytesRead: excess } = await file.read(new Uint8Array(1));
    return excess === 0 ? bytes : undefined;
  } finally {
    await file.close();
  }
}
