import { createHash, hash } from 'node:crypto';
import {
  closeSync,
  createReadStream,
  fstatSync,
  lstatSync,
  openSync,
  readlinkSync,
  readSync,
} from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { mapInLanes } from '@zorlen/core';
import type { ClosureReceipt, InstalledFile } from '../contract.ts';
import { createBreaks } from './breaks.ts';
import { receiptPath } from './layout.ts';

/** How many large files are read at once. */
export const hashConcurrency = 16;
const SMALL_BYTES = 1024 * 1024; // read within a millisecond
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
  const giveWay = createBreaks(signal);
  const matches = await mapInLanes(files, hashConcurrency, async (row) => {
    await giveWay();
    return rowMatches(root, row, signal);
  });
  const changed = files.filter((_, index) => !matches[index]).toSorted(byPath);
  return { changed, extra };
}

/** Sorts by path, in an order that no language setting changes. */
export function byPath(first: { readonly path: string }, second: { readonly path: string }) {
  return first.path < second.path ? -1 : first.path > second.path ? 1 : 0;
}

async function rowMatches(root: string, row: InstalledFile, signal: AbortSignal): Promise<boolean> {
  const path = join(root, ...row.path.split('/'));
  try {
    const found = lstatSync(path);
    if (row.symlinkTarget !== undefined && found.isSymbolicLink()) {
      return readlinkSync(path) === row.symlinkTarget;
    }
    if (!found.isFile() || found.size !== row.byteLength) return false;
    const hasMode = process.platform === 'win32' || (found.mode & permissionBits) === row.mode;
    return hasMode && (await hashFile(path, signal)).sha256 === row.sha256;
  } catch {
    signal.throwIfAborted();
    return false;
  }
}

type FileContent = Pick<InstalledFile, 'byteLength' | 'sha256' | 'mode'>;

/** The digest of a file, or of the file that a link leads to. */
export async function hashFile(path: string, signal: AbortSignal): Promise<FileContent> {
  const file = openSync(path, 'r');
  try {
    const { size, mode } = fstatSync(file);
    const permissions = mode & permissionBits;
    if (size <= SMALL_BYTES) {
      const byteLength = readSync(file, smallFile, 0, size, 0);
      const sha256 = hash('sha256', smallFile.subarray(0, byteLength));
      return { byteLength, sha256, mode: permissions };
    }
    const digest = createHash('sha256');
    const chunks = createReadStream(path, { highWaterMark: SMALL_BYTES, signal });
    let byteLength = 0;
    for await (const chunk of chunks as AsyncIterable<Buffer>) {
      digest.update(chunk);
      byteLength += chunk.length;
    }
    return { byteLength, sha256: digest.digest('hex'), mode: permissions };
  } finally {
    closeSync(file);
  }
}

/**
 * Small files are read one at a time into this buffer. One for each of thousands would keep the garbage collector busy.
 */
const smallFile = Buffer.allocUnsafeSlow(SMALL_BYTES);
