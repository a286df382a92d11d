import type { FileIndexRow, FileSystemProvider } from '@zorlen/types';
import type { ReadFile } from '../host-reads.ts';

export interface ContentSource {
  readonly read: ReadFile;
  readonly readSmallFiles?: FileSystemProvider['readSmallFiles'];
}

/** Of one batch: enough that the way to the files matters little, and few enough to hold. */
const BATCH_FILES = 256;
const BATCH_BYTES = 4 * 1024 * 1024;

/** Reads files in batches for whoever takes them in their order. What a batch leaves out is read by itself. */
export function readAhead(
  files: readonly FileIndexRow[],
  { read, readSmallFiles }: ContentSource,
): ReadFile {
  if (!readSmallFiles) return read;
  const ahead = new Map<string, Promise<Uint8Array | undefined>>();
  let next = 0;

  const readBatch = (): void => {
    const paths: string[] = [];
    for (let bytes = 0; paths.length < BATCH_FILES && bytes < BATCH_BYTES; next += 1) {
      const file = files[next];
      if (!file) break;
      paths.push(file.path);
      bytes += file.size;
    }
    const batch = readSmallFiles(paths).catch(() => undefined);
    for (const path of paths) {
      ahead.set(
        path,
        batch.then((contents) => contents?.get(path)),
      );
    }
  };

  return async (path) => {
    while (!ahead.has(path) && next < files.length) readBatch();
    const bytes = await ahead.get(path);
    ahead.delete(path);
    return bytes ?? read(path);
  };
}
