import { open } from 'node:fs/promises';
import { codeOf } from '@zorlen/core';

/** No repository, however large or odd, may hold up a launch. */
export const viewLimits = {
  refs: 20_000,
  /** Folders below "refs/heads" or "refs/tags". */
  depth: 32,
  fileBytes: 64 * 1024 * 1024,
  indexBytes: 32 * 1024 * 1024,
} as const;

/** The file is there, but can't be read, or is too large. */
export const unusable = Symbol('unusable');

/** Returns nothing when there is no such file. */
export async function storeBytes(
  path: string,
  limit: number = viewLimits.fileBytes,
): Promise<Buffer | typeof unusable | undefined> {
  try {
    await using file = await open(path, 'r');
    const stats = await file.stat();
    if (!stats.isFile() || stats.size > limit) return unusable;
    const bytes = await file.readFile();
    return bytes.length > limit ? unusable : bytes;
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? undefined : unusable;
  }
}

export async function storeText(path: string): Promise<string | typeof unusable | undefined> {
  const bytes = await storeBytes(path);
  return Buffer.isBuffer(bytes) ? bytes.toString('utf8') : bytes;
}
