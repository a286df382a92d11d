import { constants } from 'node:fs';
import { lstat, open, realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Reads a result that a worker has written. The worker runs foreign code, which may change the file meanwhile. */
export async function readConfined({
  root,
  filename,
  size,
  signal,
}: {
  /** The real path of the folder that holds the results of this session, and nothing else. */
  readonly root: string;
  readonly filename: string;
  readonly size: number;
  readonly signal: AbortSignal;
}): Promise<Uint8Array<ArrayBuffer>> {
  signal.throwIfAborted();
  if (!/^[0-9a-f]{64}\.(?:vdb|mesh|bool|layout)$/.test(filename)) {
    throw new TypeError('Unconfined compute filename.');
  }
  const path = join(root, filename);
  const seen = await lstat(path);
  if (!seen.isFile() || seen.size !== size) {
    throw new TypeError('Compute record file size/type mismatch.');
  }
  if (dirname(await realpath(path)) !== root) throw new TypeError('Foreign-session compute file.');
  const file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    const opened = await file.stat();
    if (opened.dev !== seen.dev || opened.ino !== seen.ino || opened.size !== size) {
      throw new TypeError('Compute file changed during open.');
    }
    const bytes = new Uint8Array(size);
    for (let filled = 0; filled < size;) {
      signal.throwIfAborted();
      const { bytesRead } = await file.read(bytes, filled, size - filled, filled);
      if (bytesRead === 0) throw new TypeError('Truncated compute record.');
      filled += bytesRead;
    }
    if ((await file.stat()).size !== size) throw new TypeError('Compute file changed during read.');
    signal.throwIfAborted();
    return bytes;
  } finally {
    await file.close();
  }
}
