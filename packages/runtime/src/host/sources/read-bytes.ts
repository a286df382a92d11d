import { codeOf } from '@zorlen/core';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';

/** A file system's `readFile` by a reader of bytes. */
export function readFileBy(
  readBytes: (path: string) => Promise<Uint8Array>,
): WorkerFileSystem['readFile'] {
  async function readFile(path: string): Promise<Uint8Array>;
  async function readFile(path: string, encoding: 'utf8'): Promise<string>;
  async function readFile(path: string, encoding?: 'utf8'): Promise<string | Uint8Array> {
    const bytes = await readBytes(path);
    return encoding ? new TextDecoder().decode(bytes) : bytes;
  }
  return readFile;
}

/** Whether a file is there, but may not be read, or is too large for it. It can still have a hash. */
export function isUnreadable(error: unknown): boolean {
  return ['EACCES', 'EPERM', 'EFBIG'].includes(codeOf(error) ?? '');
}
