import { closeSync, lstatSync, openSync, type Stats } from 'node:fs';
import { codeOf, messageOf } from '@zorlen/core';
import { alreadyOwned, NodeAuthorityWriterError } from './errors.ts';

const SQLITE_BUSY = 5;

/** What keeps the others off a file, until it is closed. */
export interface FileHold {
  readonly stats: Stats;
  close(): Promise<void> | void;
}

/**
 * Keeps others off a file by an exclusive transaction of SQLite on it, which writes nothing. SQLite knows how each
 * system locks files, and the lock ends with this process.
 */
export async function holdByDatabase(path: string): Promise<FileHold> {
  const { DatabaseSync } = await import('node:sqlite'); // most computers have a lock tool
  // Nothing may come between the next steps: closing the new file would end a lock that this process has on it by then.
  createIfMissing(path);
  const stats = lstatSync(path);
  let database: InstanceType<typeof DatabaseSync> | undefined;
  try {
    database = new DatabaseSync(path, { timeout: 0 });
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
  } catch (error) {
    database?.close();
    if (((error as { errcode?: number }).errcode ?? 0) % 256 === SQLITE_BUSY) throw alreadyOwned();
    throw new NodeAuthorityWriterError(
      'AUTHORITY_LOCK_FAILED',
      `SQLite could not lock the folder: ${messageOf(error)}`,
      { cause: error },
    );
  }
  return {
    stats,
    close() {
      if (database.isOpen) database.close();
    },
  };
}

function createIfMissing(path: string): void {
  try {
    closeSync(openSync(path, 'wx', 0o600));
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
  }
}
