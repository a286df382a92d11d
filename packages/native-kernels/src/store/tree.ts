import { createHash } from 'node:crypto';
import { lstat, open, readdir, readlink } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { mapInLanes } from '@zorlen/core';
import type { ClosureReceipt, InstalledFile } from '../contract.ts';
import { receiptPath } from './layout.ts';

/** More lanes than this leave the disk no faster. */
export const hashConcurrency = 16;
const CHUNK_BYTES = 1024 * 1024;
export const permissionBits = 0o777;

/** All that isn't a folder, "/"-separated from the root. Links to folders aren't followed. */
export async function listTree(root: string): Promise<string[]> {
  const entries = await readdir(root, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => !entry.isDirectory())
    .map((entry) => relative(root, join(entry.parentPath, entry.name)).split(sep).join('/'));
}

/** The bytes of all files below a folder. */
export async function treeBytes(folder: string): Promise<number> {
  const paths = await listTree(folder).catch(() => []);
  const sizes = await mapInLanes(paths, hashConcurrency, (path) =>
    lstat(join(folder, path)).then(
      (found) => (found.isFile() ? found.size : 0),
      () => 0,
    ),
  );
  return sizes.reduce((sum, size) => sum + size, 0);
}

/** What isn't any more as it was sealed. */
export interface TreeDamage {
  readonly changed: readonly InstalledFile[];
  /** The paths of files that don't belong there. */
  readonly extra: readonly string[];
}

export async function verifyClosureTree(
  { root, files }: Pick<ClosureReceipt, 'files'> & { readonly root: string },
  signal: AbortSignal,
): Promise<TreeDamage> {
  const known = new Set([receiptPath, ...files.map(({ path }) => path)]);
  const extra = (await listTree(root)).filter((path) => !known.has(path)).toSorted();
  const matches = await mapInLanes(files, hashConcurrency, (row) => rowMatches(root, row, signal));
  const changed = files.filter((_, index) => !matches[index]).toSorted(byPath);
  return { changed, extra };
}

/** In an order that no language setting changes. */
export function byPath(first: { readonly path: string }, second: { readonly path: string }) {
  return first.path < second.path ? -1 : first.path > second.path ? 1 : 0;
}

async function rowMatches(root: string, row: InstalledFile, signal: AbortSignal): Promise<boolean> {
  signal.throwIfAborted();
  const path = join(root, ...row.path.split('/'));
  try {
    const found = await lstat(path);
    if (row.symlinkTarget !== undefined && found.isSymbolicLink()) {
      return (await readlink(path)) === row.symlinkTarget;
    }
    if (!found.isFile() || found.size !== row.byteLength) return false;
    const hasMode = process.platform === 'win32' || (found.mode & permissionBits) === row.mode;
    return hasMode && (await hashFile(path, signal)).sha256 === row.sha256;
  } catch {
    signal.throwIfAborted();
    return false;
  }
}

/** Of a link, the digest of the file that it leads to. */
export async function hashFile(
  path: string,
  signal: AbortSignal,
): Promise<Pick<InstalledFile, 'byteLength' | 'sha256' | 'mode'>> {
  await using file = await open(path);
  const { size, mode } = await file.stat();
  const buffer = Buffer.allocUnsafe(Math.min(size + 1, CHUNK_BYTES));
  const digest = createHash('sha256');
  let byteLength = 0;
  while (true) {
    signal.throwIfAborted();
    const { bytesRead } = await file.read(buffer);
    if (bytesRead === 0) break;
    digest.update(buffer.subarray(0, bytesRead));
    byteLength += bytesRead;
  }
  return { byteLength, sha256: digest.digest('hex'), mode: mode & permissionBits };
}
