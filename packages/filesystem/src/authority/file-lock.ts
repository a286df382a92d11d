import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fstatSync, lstatSync, type Stats } from 'node:fs';
import { open, type FileHandle } from 'node:fs/promises';
import { text } from 'node:stream/consumers';
import { messageOf } from '@zorlen/core';
import { isSameEntry } from '../disk/identity.ts';
import { NodeAuthorityWriterError } from './errors.ts';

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

/**
 * A lock on a file that no other process gets until it is released. The system also releases it when this
 * process ends, in whichever way.
 */
export class FileLock {
  readonly #path: string;
  readonly #file: FileHandle;
  readonly #stats: Stats;

  private constructor(path: string, file: FileHandle) {
    this.#path = path;
    this.#file = file;
    this.#stats = fstatSync(file.fd);
  }

  static async take(path: string): Promise<FileLock> {
    while (true) {
      const lock = new FileLock(path, await open(path, 'a', 0o600));
      try {
        await lockDescriptor(lock.#file.fd);
      } catch (error) {
        await lock.release();
        throw error;
      }
      if (lock.isHeld()) return lock;
      await lock.release(); // the file was replaced before it was locked
    }
  }

  /** A lock on a file that was removed holds nobody off: others lock the one that they find at the path. */
  isHeld(): boolean {
    const found = lstatSync(this.#path, { throwIfNoEntry: false });
    return found !== undefined && isSameEntry(found, this.#stats);
  }

  release(): Promise<void> {
    return this.#file.close();
  }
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
  if (status === CONFLICT) {
    throw new NodeAuthorityWriterError(
      'AUTHORITY_ALREADY_OWNED',
      'Another process writes to this folder. Close the project there first.',
    );
  }
  throw new NodeAuthorityWriterError(
    'AUTHORITY_LOCK_FAILED',
    `${command} could not lock the folder: ${complaint.trim() || 'it did not finish in time'}`,
  );
}
