import { execFile } from 'node:child_process';
import { closeSync, constants } from 'node:fs';
import { readdir, rm, rmdir, unlink } from 'node:fs/promises';
import { promisify } from 'node:util';
import { codeOf, mapInLanes } from '@zorlen/core';
import { ifAny } from '../../errors.ts';
import { O_PATH, openDescriptor, reachOf } from '../descriptors.ts';

/**
 * Removes a folder with all that it holds and nothing else, also while another program puts links in the place of its
 * folders. `isPinned` tells that the path leads through a held folder.
 */
export async function removeTree(folder: string, isPinned: boolean): Promise<void> {
  if (isPinned) return removeHeldTree(Buffer.from(folder), LANES);
  // Windows has no sandboxed commands that could do so.
  if (process.platform === 'win32') return rm(folder, { recursive: true, maxRetries: 5 }); // others may read a file
  // Node.js goes by paths here, while this program checks each folder that it enters.
  await promisify(execFile)('/bin/rm', ['-rf', '--', folder]);
}

/** Folders emptied side by side: each takes a descriptor, and so do those above it. */
const LANES = 64;

/** Removes an entry. Its path is given as bytes, since names on Linux needn't be text. */
async function removeHeldTree(folder: Buffer, lanes: number): Promise<void> {
  try {
    return await rmdir(folder);
  } catch (error) {
    if (codeOf(error) === 'ENOTDIR') return unlink(folder); // a link or a file has taken its place
    if (codeOf(error) !== 'ENOTEMPTY') throw error;
  }
  await emptyFolder(folder, lanes);
  await rmdir(folder);
}

async function emptyFolder(folder: Buffer, lanes: number): Promise<void> {
  const failures: unknown[] = [];
  const descriptor = await openDescriptor(folder, FOLDER_ITSELF);
  try {
    const held = Buffer.from(`${reachOf(descriptor)}/`);
    const entries = await readdir(held, { withFileTypes: true, encoding: 'buffer' });
    const folders = entries.filter((entry) => entry.isDirectory()).length;
    const lanesEach = Math.max(1, Math.floor(lanes / folders));
    await mapInLanes(entries, lanes, async (entry) => {
      const path = Buffer.concat([held, entry.name]);
      const removal = entry.isDirectory() ? removeHeldTree(path, lanesEach) : unlink(path);
      // All lanes go on to their end: the next file that is opened gets the number of this descriptor.
      await ifAny(removal).catch((error: unknown) => failures.push(error));
    });
  } finally {
    closeSync(descriptor);
  }
  if (failures.length > 0) throw failures[0];
}

/** Refuses a link in the place of the folder. */
const FOLDER_ITSELF = O_PATH | constants.O_DIRECTORY | constants.O_NOFOLLOW;
