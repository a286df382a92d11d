// The steps by which a file changes from its old bytes to its new ones with nothing between, also when the
// power goes: fill a sibling, sync it, rename it over the target, sync the folder.
import { lstatSync, type Stats } from 'node:fs';
import { link, lstat, open, rename, rm, truncate, unlink, type FileHandle } from 'node:fs/promises';
import { dirname } from 'node:path';
import { codeOf, isNotFoundError, retryWhileHeldOpen } from '@zorlen/core';
import { ifAny, refusal } from '../../errors.ts';
import { isSameEntry } from '../identity.ts';
import { temporarySiblingOf } from './siblings.ts';

export { orphanedTemporaryMilliseconds, sweepTemporarySiblings } from './siblings.ts';

/** Replaces a file of the application's own. Files of a project are written through their provider. */
export async function writeFileAtomic(
  target: string,
  data: Uint8Array | string,
  permissions?: number,
): Promise<void> {
  const sibling = temporarySiblingOf(target);
  try {
    await createSynced(sibling, permissions, (file) => file.writeFile(data));
    await renameOver(sibling, target);
    await syncName(target);
  } finally {
    await rm(sibling, { force: true }).catch(() => undefined); // must not hide the first failure
  }
}

/** Creates a file, lets it be written and syncs it. Fails when something is at the path. */
export async function createSynced<Result>(
  path: string,
  permissions: number | undefined,
  write: (file: FileHandle) => Promise<Result>,
): Promise<Result> {
  await using file = await open(path, 'wx', permissions ?? 0o666);
  const result = await write(file);
  if (permissions !== undefined) await file.chmod(permissions); // the creation mask may have narrowed them
  await file.sync();
  return result;
}

/** Shortens a file that is open for appending. Windows takes that from no descriptor that only appends. */
export async function shortenLog(path: string, file: FileHandle, length: number): Promise<void> {
  await (process.platform === 'win32' ? truncate(path, length) : file.truncate(length));
}

export function renameOver(from: string, to: string): Promise<void> {
  return retryWhileHeldOpen(process.platform, () => rename(from, to));
}

export function removeFile(path: string): Promise<void> {
  return retryWhileHeldOpen(process.platform, () => unlink(path));
}

/**
 * Changes an entry at once after a check that may take its time: what an editor saved between the two would be lost.
 * The check runs again when the entry was changed meanwhile.
 */
export async function changeOnceChecked(
  entry: string,
  check: () => Promise<void>,
  change: () => void,
): Promise<void> {
  while (true) {
    const checked = stateOf(entry);
    await check();
    if (stateOf(entry) === checked) return change();
  }
}

function stateOf(entry: string): string | undefined {
  const found = lstatSync(entry, { bigint: true, throwIfNoEntry: false });
  return found && [found.ino, found.size, found.mtimeNs, found.ctimeNs].join();
}

/**
 * Puts an entry under a name that must be free, and answers whether it has its old name too: a rename would replace a
 * file that appeared a moment ago, while a link never does. Disks without links refuse them with all sorts of codes;
 * there, and for folders, a rename has to do. The path names the place in the refusal.
 */
export async function placeIfFree(from: string, to: string, path: string): Promise<boolean> {
  const taken = () => refusal('EEXIST', 'file already exists', path);
  if ((await lstat(from)).isFile()) {
    try {
      await link(from, to);
      return true;
    } catch (error) {
      if (codeOf(error) === 'EEXIST') throw taken();
    }
  }
  await retryWhileHeldOpen(process.platform, async () => {
    if (await ifAny(lstat(to))) throw taken();
    await rename(from, to);
  });
  return false;
}

/**
 * Ends the move of a file that is linked to its new name. An editor may have saved it since: under the old name, then
 * that moves along, or under the new one, then that stays.
 */
export async function removeOldName(from: string, to: string, linked: Stats): Promise<void> {
  const aside = temporarySiblingOf(from);
  try {
    await renameOver(from, aside);
  } catch (error) {
    if (isNotFoundError(error)) return; // somebody else has removed it
    if (isSameEntry(await lstat(to), linked)) await removeFile(to);
    throw error;
  }
  const wasSaved = !isSameEntry(await lstat(aside), linked);
  if (wasSaved) await renameOver(aside, to); // does nothing when both are names of one file
  await ifAny(removeFile(aside));
}

/** Makes the name of a file that was just put in place, or its removal, survive a power cut. */
export async function syncName(path: string): Promise<void> {
  if (process.platform !== 'win32') return syncFolder(dirname(path));
  // Windows can't sync a folder. There, syncing the file writes its name as well, and a removal has nothing to sync.
  await ifAny(retryWhileHeldOpen(process.platform, () => syncEntry(path, 'r+')));
}

/** Makes all changes of names in a folder survive a power cut, where the platform can. */
export async function syncFolder(folder: string): Promise<void> {
  if (process.platform !== 'win32') await syncEntry(folder, 'r');
}

async function syncEntry(path: string, flags: string): Promise<void> {
  await using handle = await open(path, flags);
  await handle.sync();
}
