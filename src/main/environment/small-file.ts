import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs';

const MAX_BYTES = 4096;

/** Gives the bytes of a small regular file. Links aren't followed: whoever wrote the file decides what it says. */
export function readSmallFile(path: string): Uint8Array | undefined {
  let file: number | undefined;
  try {
    // Opening doesn't wait, so that a pipe in the file's place can't hold the application.
    file = openSync(
      path,
      constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0),
    );
    const { size } = fstatSync(file);
    if (!fstatSync(file).isFile() || size > MAX_BYTES) return undefined;
    const buffer = new Uint8Array(MAX_BYTES + 1); // shows when the file has grown meanwhile
    let length = 0;
    while (length < buffer.length) {
      const read = readSync(file, buffer, length, buffer.length - length, null);
      if (read === 0) break;
      length += read;
    }
    return length > MAX_BYTES ? undefined : buffer.subarray(0, length);
  } catch {
    return undefined;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
