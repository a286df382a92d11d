import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fstatSync, lstatSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { release as systemRelease } from 'node:os';
import { text } from 'node:stream/consumers';
import { codeOf, messageOf } from '@zorlen/core';
import { isSameEntry } from '../disk/identity.ts';
import { holdByDatabase, type FileHold } from './database-lock.ts';
import { alreadyOwned, NodeAuthorityWriterError } from './errors.ts';

export interface LockCommand {
  readonly command: string;
  readonly arguments_: readonly string[];
}

/** The program that locks the file given as descriptor 3. It exits with 75 when another process has the lock. */
export function lockCommand(platform: NodeJS.Platform = process.platform): LockCommand {
  switch (platform) {
    case 'darwin':
      return { command: '/usr/bin/lockf', arguments_: ['-s', '-t', '0', '3'] };
    case 'linux':
      return {
        command: '/usr/bin/flock',
        arguments_: ['--exclusive', '--nonblock', '--conflict-exit-code', String(CONFLICT), '3'],
      };
    default:
      throw new NodeAuthorityWriterError(
        'AUTHORITY_LOCK_UNSUPPORTED',
        `Filesystem authority writer ownership is unsupported on ${platform}.`,
      );
  }
}

const CONFLICT = 75;

/** The tool never waits, but a very busy machine takes long to start it. Only a broken one takes longer than this. */
const LOCK_TOOL_TIMEOUT = 60_000; // milliseconds

/** By the system's lock tool, or by a transaction of SQLite. They don't notice each other. */
export type LockWay = 'tool' | 'database';

const FIRST_DARWIN_WITH_TOOL = 24; // macOS 15; before, its tool takes no descriptor

/** How files are locked on this computer. Tests can have all processes of an application take the other way. */
export function lockWay(platform = process.platform, release = systemRelease()): LockWay {
  if (process.env['QIV_FILE_LOCK'] === 'database') return 'database';
  const hasTool =
    platform === 'linux' ||
    (platform === 'darwin' && Number.parseInt(release) >= FIRST_DARWIN_WITH_TOOL);
  return hasTool ? 'tool' : 'database';
}

/**
 * A lock on a file that no other process gets until it is released. The system also releases it when this
 * process ends, in whichever way.
 *
 * The file is nothing but a lock, and stays empty: SQLite refuses others. This process mustn't open it besides, since
 * closing it would let go of the lock on some systems.
 */
export class FileLock {
  readonly #path: string;
  readonly #hold: FileHold;

  private constructor(path: string, hold: FileHold) {
    this.#path = path;
    this.#hold = hold;
  }

  static async take(path: string, way = lockWay()): Promise<FileLock> {
    const hold = way === 'tool' ? holdByTool : holdByDatabase;
    while (true) {
      const lock = new FileLock(path, await hold(path));
      if (lock.isHeld()) return lock;
      await lock.release(); // the file was replaced before it was locked
    }
  }

  /** A lock on a file that was removed holds nobody off: others lock the one that they find at the path. */
  isHeld(): boolean {
    const found = lstatSync(this.#path, { throwIfNoEntry: false });
    return found !== undefined && isSameEntry(found, this.#hold.stats);
  }

  async release(): Promise<void> {
    await this.#hold.close();
  }

  /** Releases the lock for good: nobody needs the file any more. */
  async remove(): Promise<void> {
    if (process.platform !== 'win32') {
      await rm(this.#path, { force: true }); // first, or it might be the next one's already
      return this.release();
    }
    await this.release(); // Windows removes no open file, and so none that somebody else has locked by now
    await rm(this.#path, { force: true }).catch((error: unknown) => {
      if (!['EACCES', 'EBUSY', 'EPERM'].includes(codeOf(error) ?? '')) throw error;
    });
  }
}

async function holdByTool(path: string): Promise<FileHold> {
  const file = await open(path, 'a', 0o600);
  try {
    await lockDescriptor(file.fd);
  } catch (error) {
    await file.close();
    throw error;
  }
  return { stats: fstatSync(file.fd), close: () => file.close() };
}

/** Locks an open file until its descriptor is closed. The lock belongs to the file, so it outlives the tool that takes it. */
export async function lockDescriptor(descriptor: number): Promise<void> {
  const { command, arguments_ } = lockCommand();
  const tool = spawn(command, arguments_, {
    stdio: ['ignore', 'ignore', 'pipe', descriptor],
    timeout: LOCK_TOOL_TIMEOUT,
  });
  const [status, complaint] = await Promise.all([
    once(tool, 'close').then(([status]) => status as number | null),
    text(tool.stderr!),
  ]).catch((error: unknown) => [null, messageOf(error)] as const); // there is no such tool
  if (status === 0) return;
  if (status === CONFLICT) throw alreadyOwned();
  throw new NodeAuthorityWriterError(
    'AUTHORITY_LOCK_FAILED',
    `${command} could not lock the folder: ${complaint.trim() || 'it did not finish in time'}`,
  );
}
