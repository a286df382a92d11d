// Git's lock on an index: whoever has the file "index.lock" may write the index. All others give up at once.

import { constants, copyFile, link, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { codeOf, randomUuid } from '@zorlen/core';
import { removeFile, removeLock } from './left-locks.ts';
import { isProcessAlive } from '@zorlen/filesystem/process-alive';

/** A refresh takes a second at most. Later, another program may have got the number of the process. */
const longestHold = 10 * 60 * 1000; // milliseconds

/** The number of a process means nothing on another computer, which may have the project in a network folder. */
const ownText = /^qiv (\d+)(?: (.+))?\n$/;

/** Returns how to let go, or nothing while somebody else writes the index. */
export async function takeIndexLock(index: string): Promise<(() => Promise<void>) | undefined> {
  const lock = lockOf(index);
  const claim = draftOf(index);
  await writeFile(claim, `qiv ${process.pid} ${hostname()}\n`, { flag: 'wx' });
  try {
    if (!(await takeIfFree(lock, claim))) {
      const isFree = await removeLock(lock, dirname(index), isAbandoned);
      if (!isFree || !(await takeIfFree(lock, claim))) return undefined;
    }
  } finally {
    await removeFile(claim);
  }
  return () => removeFile(lock);
}

/** A link appears with its content, so a lock that is left behind always names its process. */
async function takeIfFree(lock: string, claim: string): Promise<boolean> {
  try {
    await link(claim, lock).catch(async (error: unknown) => {
      if (codeOf(error) === 'EEXIST') throw error;
      await copyFile(claim, lock, constants.COPYFILE_EXCL); // memory cards and some network shares have no links
    });
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
}

/** A name beside the index for what is to take its place. */
export function draftOf(index: string): string {
  return `${index}.qiv-${process.pid}-${randomUuid()}`;
}

/** Removes what processes of ours have left beside the index that were killed. */
export async function sweepBesideIndex(index: string): Promise<void> {
  await removeLock(lockOf(index), dirname(index), isAbandoned);
  for (const name of await readdir(dirname(index)).catch(() => [])) {
    const writer = /^index\.qiv-(\d+)-/.exec(name)?.[1];
    if (writer !== undefined && !isProcessAlive(Number(writer))) {
      await removeFile(join(dirname(index), name));
    }
  }
}

/** Since when another program is writing the index, in milliseconds since 1970. Nothing when none is. */
export async function indexLockedSince(index: string): Promise<number | undefined> {
  const lock = lockOf(index);
  const text = await readFile(lock, 'utf8').catch(() => undefined);
  if (text === undefined || ownText.test(text)) return undefined;
  return (await stat(lock).catch(() => undefined))?.mtimeMs;
}

/** Removes the lock of another program that is there since then. */
export async function removeIndexLock(index: string, since: number): Promise<void> {
  await removeLock(lockOf(index), dirname(index), async (lock) => {
    const stats = await stat(lock).catch(() => undefined);
    return stats?.mtimeMs === since;
  });
}

function lockOf(index: string): string {
  return `${index}.lock`;
}

/** Whether it is a lock of ours whose process has ended. Others' locks are their own affair. */
async function isAbandoned(lock: string): Promise<boolean> {
  const text = await readFile(lock, 'utf8').catch(() => '');
  const [, writer, computer = hostname()] = ownText.exec(text) ?? [];
  if (writer === undefined) return false;
  const { mtimeMs } = await stat(lock).catch(() => ({ mtimeMs: Date.now() }));
  const hasEnded = computer === hostname() && !isProcessAlive(Number(writer));
  return Date.now() - mtimeMs > longestHold || hasEnded;
}
