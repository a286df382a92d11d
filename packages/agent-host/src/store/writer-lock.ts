import { lstatSync, rmSync, type Stats } from 'node:fs';
import { link, open, readFile, rm, stat, type FileHandle } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { codeOf, randomUuid, retryWhileHeldOpen, retryWhileHeldOpenSync } from '@zorlen/core';
import { locate } from '@zorlen/filesystem/location';
import { EventLogError } from '../log/event-log-error.ts';
import { lacksHardLinks } from './hard-links.ts';
import { processMarkOf } from './process-mark.ts';

export interface WriterLock {
  release(): Promise<void>;
}

/** Two programs that both found a lock stale have each put their own in place by then. */
const takeoverMilliseconds = 200;

/**
 * Makes this process the one that writes a log. The lock is a file beside the log with the process's id, the log's
 * real path and when the process began, a line each. It outlives a crash, and the next writer finds it stale. Who has the
 * system's lock on the log already is sure of that unless the other one proves to be running.
 */
export async function acquireWriterLock(
  logPath: string,
  hasSystemLock = false,
): Promise<WriterLock> {
  const lockPath = `${logPath}.lock`;
  const { realPath } = await locate(logPath);
  const text = [process.pid, realPath, await processMarkOf(process.pid), ''].join('\n');
  let file = await createLock(lockPath, text);
  let isTakenOver = false;
  if (!file && (await removeStaleLock(lockPath, realPath, hasSystemLock))) {
    file = await createLock(lockPath, text);
    isTakenOver = file !== undefined;
  }
  file ??= await createLock(lockPath, text); // the holder may have let go just now
  if (!file) throw writerLocked(logPath);
  const lock = lockOf(lockPath, file);
  if (isTakenOver) {
    await wait(takeoverMilliseconds);
    if (!(await lock.isHeld())) {
      await lock.release();
      throw writerLocked(logPath);
    }
  }
  return lock;
}

/** Leaves the lock that another writer may have put in the stale one's place meanwhile. */
async function removeStaleLock(
  lockPath: string,
  realLogPath: string,
  hasSystemLock: boolean,
): Promise<boolean> {
  await using found = await open(lockPath, 'r').catch(() => undefined); // held open: its identity stays taken
  if (!found || !(await isStaleLock(lockPath, realLogPath, hasSystemLock))) return false;
  const judged = await found.stat();
  let isRemoved = false;
  retryWhileHeldOpenSync(process.platform, () => {
    const current = lstatSync(lockPath, { throwIfNoEntry: false });
    if (!current || !isSameFile(current, judged)) return;
    rmSync(lockPath, { force: true });
    isRemoved = true;
  });
  return isRemoved;
}

/** Whether the writer that left the lock is gone. `otherwise` is the answer where that can't be told. */
export async function isStaleLock(
  lockPath: string,
  realLogPath: string,
  otherwise = false,
): Promise<boolean> {
  const text = await readFile(lockPath, 'utf8').catch(() => '');
  const [pidText = '', lockedPath, mark] = text.split('\n');
  const pid = /^\d+$/.test(pidText) ? Number(pidText) : 0;
  if (pid <= 0) return otherwise;
  if (lockedPath && lockedPath !== realLogPath) return true; // the folder was copied or moved
  if (!isRunning(pid)) return true;
  // Another program may have the id by now.
  const runningMark = mark ? await processMarkOf(pid) : undefined;
  return runningMark === undefined ? otherwise : runningMark !== mark;
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return codeOf(error) !== 'ESRCH';
  }
}

/** The lock appears with its whole text or not at all. Nothing when there is one. */
async function createLock(lockPath: string, text: string): Promise<FileHandle | undefined> {
  const sibling = `${lockPath}.${randomUuid()}.tmp`;
  const file = await fill(sibling, text);
  try {
    await link(sibling, lockPath);
    return file;
  } catch (error) {
    await file.close();
    if (codeOf(error) === 'EEXIST') return undefined;
    if (!lacksHardLinks(error)) throw error;
  } finally {
    await removeFile(sibling);
  }
  return fill(lockPath, text).catch((error: unknown) => {
    if (codeOf(error) === 'EEXIST') return undefined;
    throw error;
  });
}

async function fill(path: string, text: string): Promise<FileHandle> {
  const file = await open(path, 'wx');
  try {
    await file.writeFile(text);
    await file.sync();
    return file;
  } catch (error) {
    await file.close();
    await removeFile(path);
    throw error;
  }
}

/** The file stays open, or the system could give its identity to the next lock. */
function lockOf(lockPath: string, file: FileHandle) {
  const isHeld = async (): Promise<boolean> => {
    const found = await stat(lockPath).catch(() => undefined);
    return found !== undefined && isSameFile(found, await file.stat());
  };
  return {
    isHeld,
    async release() {
      try {
        if (await isHeld()) await removeFile(lockPath);
      } finally {
        await file.close();
      }
    },
  };
}

/** Windows refuses it for moments, while a virus scanner has the file open. */
function removeFile(path: string): Promise<void> {
  return retryWhileHeldOpen(process.platform, () => rm(path, { force: true }));
}

function isSameFile(first: Stats, second: Stats): boolean {
  return first.ino === second.ino && first.dev === second.dev;
}

export function writerLocked(logPath: string, options?: ErrorOptions): EventLogError {
  const message = `Another program works on this chat: ${logPath} already has an active writer. Close the project there first.`;
  return new EventLogError('WRITER_LOCKED', message, options);
}
