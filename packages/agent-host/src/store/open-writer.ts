import { open, stat, type FileHandle } from 'node:fs/promises';
import { dirname } from 'node:path';
import { codeOf, messageOf } from '@zorlen/core';
import { shortenLog, syncFolder } from '@zorlen/filesystem/atomic-write';
import { FileLock, lockWay } from '@zorlen/filesystem/file-lock';
import { createEventLogAppender, type EventLog, type LogStorage } from '../log/appender.ts';
import { EventLogError } from '../log/event-log-error.ts';
import { acquireWriterLock, writerLocked } from './writer-lock.ts';

const PIECE_BYTES = 1024 * 1024; // a log is read in such pieces

/** Opens a log for writing, in a folder that is there. Nobody else writes it until it is closed. */
export async function openWriter(logPath: string): Promise<EventLog> {
  const isNew = (await stat(logPath).catch(() => undefined)) === undefined;
  await using held = new AsyncDisposableStack(); // whatever fails below releases what was taken
  const letGo = await acquireSystemLock(logPath);
  held.defer(() => letGo?.());
  const writerLock = await acquireWriterLock(logPath, letGo !== undefined);
  held.defer(() => writerLock.release());
  const file = await open(logPath, 'a+');
  held.defer(() => file.close());
  if (isNew) await syncFolder(dirname(logPath));
  const owned = held.move();
  try {
    return await createEventLogAppender(storageOf(logPath, file, () => owned.disposeAsync()));
  } catch (error) {
    await owned.disposeAsync();
    throw error;
  }
}

/**
 * The system's own lock ends with its process. Where the disk has none, the lock file alone keeps others off. Answers
 * the way to let go.
 */
async function acquireSystemLock(logPath: string): Promise<(() => Promise<void>) | undefined> {
  try {
    if (lockWay() === 'tool') {
      const lock = await FileLock.take(logPath);
      return () => lock.release();
    }
    const lock = await FileLock.take(`${logPath}.held`); // it must be empty, and many read the log meanwhile
    return () => lock.remove();
  } catch (error) {
    if (codeOf(error) !== 'AUTHORITY_ALREADY_OWNED') return undefined;
    throw writerLocked(logPath, { cause: error });
  }
}

function storageOf(path: string, file: FileHandle, close: () => Promise<void>): LogStorage {
  const size = async () => (await file.stat()).size;
  return {
    size,
    close,
    exclusive: (section) => section(), // the lock keeps all others off
    async *read(from) {
      const end = await size();
      const piece = Buffer.allocUnsafeSlow(Math.min(PIECE_BYTES, end - from));
      for (let position = from; position < end;) {
        const { bytesRead } = await file.read(piece, 0, piece.length, position);
        if (bytesRead === 0) throw shortRead(path, position, end);
        position += bytesRead;
        yield piece.subarray(0, bytesRead);
      }
    },
    async append(bytes) {
      try {
        await file.appendFile(bytes);
        await file.datasync();
      } catch (error) {
        throw Object.assign(new Error(reasonOf(error), { cause: error }), { code: codeOf(error) });
      }
    },
    async truncate(length) {
      await shortenLog(path, file, length);
      await file.datasync();
    },
  };
}

function reasonOf(error: unknown): string {
  return codeOf(error) === 'ENOSPC'
    ? 'The disk is full, so nothing was added to the chat. Make room and try again.'
    : `The chat could not be written: ${messageOf(error)}`;
}

function shortRead(path: string, read: number, size: number): EventLogError {
  const message = `The chat could not be read whole: ${path} gave ${read} of ${size} bytes.`;
  return new EventLogError('STORAGE_SHORT_READ', message);
}
