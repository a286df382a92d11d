// Git's lock on an index: whoever has the file "index.lock" may write the index. All others give up at once.

import { link, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { codeOf, randomUuid } from '@zorlen/core';

/** A refresh takes a second at most. Later, another program may have got the number of the process. */
const longestHold = 10 * 60 * 1000; // milliseconds

const ownText = /^qiv (\d+)\n$/;

/** Returns how to let go, or nothing while somebody else writes the index. */
export async function takeIndexLock(index: string): Promise<(() => Promise<void>) | undefined> {
  const lock = lockOf(index);
  const claim = `${index}.qiv-${randomUuid()}`;
  await writeFile(claim, `qiv ${process.pid}\n`, { flag: 'wx' });
  try {
    // A link appears with its content, so a lock that is left behind always names its process.
    if (!(await linkIfFree(claim, lock))) {
      if (!(await removeAbandonedLock(index)) || !(await linkIfFree(claim, lock))) return undefined;
    }
  } finally {
    await rm(claim, { force: true });
  }
  return () => rm(lock, { force: true });
}

/** Whether another program is writing the index. */
export async function isIndexLocked(index: string): Promise<boolean> {
  const text = await readFile(lockOf(index), 'utf8').catch(() => undefined);
  return text !== undefined && !ownText.test(text);
}

function lockOf(index: string): string {
  return `${index}.lock`;
}

async function linkIfFree(from: string, to: string): Promise<boolean> {
  try {
    await link(from, to);
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
}

/** Removes a lock of ours whose process has ended. Others' locks are their own affair. */
async function removeAbandonedLock(index: string): Promise<boolean> {
  const lock = lockOf(index);
  if (!(await isAbandoned(lock))) return false;
  const aside = `${index}.qiv-${randomUuid()}`;
  try {
    await rename(lock, aside);
    // Meanwhile somebody else may have done the same and taken the lock.
    if (!(await isAbandoned(aside))) await linkIfFree(aside, lock);
    return true;
  } catch {
    return false;
  } finally {
    await rm(aside, { force: true });
  }
}

async function isAbandoned(lock: string): Promise<boolean> {
  const text = await readFile(lock, 'utf8').catch(() => '');
  const writer = ownText.exec(text)?.[1];
  if (writer === undefined) return false;
  const { mtimeMs } = await stat(lock).catch(() => ({ mtimeMs: Date.now() }));
  return Date.now() - mtimeMs > longestHold || !isAlive(Number(writer));
}

function isAlive(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch (error) {
    return codeOf(error) !== 'ESRCH'; // it may belong to someone else
  }
}
