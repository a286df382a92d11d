// Locks that a program has left behind which was killed.

import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pause, randomUuid, retryWhileHeldOpen } from '@zorlen/core';
import { placeIfFree, renameOver } from '@zorlen/filesystem/atomic-write';

/** Git holds all of them but that of the index for moments only. */
const leftAfter = 10 * 60 * 1000; // milliseconds

/** A project that was copied in the midst of a save has a new lock that nobody holds. */
const leftAfterSeen = 50 * 1000; // milliseconds in which this process finds it unchanged. A failed save is tried again after 60 s.

/** When each lock was found first, by the clock of this process. */
const found = new Map<string, number>();

/** A Git that moves a ref holds its lock for less, also on a busy disk. */
const longestMove = 3000; // milliseconds
const lookEvery = 10; // milliseconds

/** Waits for a Git that has just begun to move a ref, but for none that was killed then. */
export async function outwaitMove(lock: string): Promise<void> {
  for (let waited = 0; waited < longestMove; waited += lookEvery) {
    const since = (await stat(lock).catch(() => undefined))?.mtimeMs;
    if (since === undefined || Date.now() - since > longestMove) return;
    await pause(lookEvery);
  }
}

/** Removes old locks of refs and settings. Returns whether there were some. */
export async function removeLeftLocks(gitFolder: string): Promise<boolean> {
  const locks = await momentaryLocksIn(gitFolder);
  const removals = locks.map((lock) => removeLock(lock, gitFolder, isOld));
  return (await Promise.all(removals)).includes(true);
}

async function momentaryLocksIn(gitFolder: string): Promise<string[]> {
  const linked = join(gitFolder, 'worktrees');
  const worktrees = await readdir(linked).catch(() => []);
  const refs = await readdir(join(gitFolder, 'refs'), { recursive: true }).catch(() => []);
  return [
    ...['HEAD', 'packed-refs', 'config'].map((name) => join(gitFolder, `${name}.lock`)),
    ...worktrees.map((name) => join(linked, name, 'HEAD.lock')),
    ...refs.filter((name) => name.endsWith('.lock')).map((name) => join(gitFolder, 'refs', name)),
  ];
}

async function isOld(lock: string): Promise<boolean> {
  const stats = await stat(lock).catch(() => undefined);
  if (!stats) return false;
  const since = found.getOrInsert(`${stats.dev}:${stats.ino}:${stats.mtimeMs}`, performance.now());
  return Date.now() - stats.mtimeMs > leftAfter || performance.now() - since > leftAfterSeen;
}

/** Removes a lock as long as it is the one that is meant. Returns whether it was. */
export async function removeLock(
  lock: string,
  gitFolder: string,
  isMeant: (path: string) => Promise<boolean>,
): Promise<boolean> {
  if (!(await isMeant(lock))) return false;
  const aside = join(gitFolder, `qiv-left-${randomUuid()}`);
  try {
    await renameOver(lock, aside);
    // Meanwhile somebody else may have done the same and taken the lock. It has to be the same file, since that one may
    // still be written: Git writes the index into its lock.
    if (!(await isMeant(aside))) await placeIfFree(aside, lock, lock);
    return true;
  } catch {
    return false;
  } finally {
    await removeFile(aside);
  }
}

/** Windows refuses it for moments, while a virus scanner has the file open. */
export function removeFile(path: string): Promise<void> {
  return retryWhileHeldOpen(process.platform, () => rm(path, { force: true }));
}
