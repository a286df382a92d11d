import { unzipSync } from 'fflate';
import { AssimpError, type NamedFile } from '../backend/contract.ts';

/** A few megabytes can unpack to any size. This is what ten million triangles take. */
const MAX_UNPACKED_BYTES = 1024 ** 3;

export function isPackage(bytes: Uint8Array): boolean {
  return bytes[0] === 0x50 && bytes[1] === 0x4b; // "PK"
}

/** Unpacks the files of a ZIP package whose paths are wanted, and gives them by their paths. */
export function unpack(
  { name, bytes }: NamedFile,
  isWanted: (path: string) => boolean,
): Readonly<Record<string, Uint8Array>> {
  let unpacked = 0;
  try {
    return unzipSync(bytes, {
      filter({ name: path, originalSize }) {
        if (!isWanted(path)) return false;
        unpacked += originalSize;
        if (unpacked <= MAX_UNPACKED_BYTES) return true;
        const size = `${MAX_UNPACKED_BYTES / 1024 ** 2} MB`;
        throw new AssimpError('LIMIT_EXCEEDED', `${name} unpacks to more than ${size}.`);
      },
    });
  } catch (error) {
    if (error instanceof AssimpError) throw error;
    throw new Error(`${name} is damaged: it can't be unpacked`, { cause: error });
  }
}
