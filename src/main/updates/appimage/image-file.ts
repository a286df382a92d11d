import { lstatSync } from 'node:fs';
import type { Stats } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';

const PIECE_BYTES = 1024 * 1024; // the main process does other things between two pieces

/** What stands at the path, if it is a file of this user and no link. */
export function ownedRegularFile(path: string): Stats {
  const stats = lstatSync(path);
  if (!stats.isFile() || stats.uid !== process.getuid!()) {
    throw new Error(`${path} must be a regular file of this user`);
  }
  return stats;
}

/** Copies so many bytes from the beginning. What comes behind them isn't read. */
export async function copyCandidate(
  source: FileHandle,
  output: FileHandle,
  size: number,
): Promise<void> {
  const buffer = Buffer.allocUnsafe(PIECE_BYTES);
  for (let offset = 0; offset < size;) {
    const wanted = Math.min(buffer.length, size - offset);
    const { bytesRead } = await source.read(buffer, 0, wanted, offset);
    if (bytesRead === 0) throw new Error('Downloaded AppImage ended before authenticated size');
    for (let written = 0; written < bytesRead;) {
      const rest = bytesRead - written;
      const { bytesWritten } = await output.write(buffer, written, rest, offset + written);
      if (bytesWritten === 0) throw new Error('Staged AppImage write made no progress');
      written += bytesWritten;
    }
    offset += bytesRead;
  }
}
