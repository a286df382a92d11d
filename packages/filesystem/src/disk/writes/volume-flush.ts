import { spawn } from 'node:child_process';
import { statfs } from 'node:fs/promises';
import { release } from 'node:os';
import { createKeyedQueue } from '@zorlen/core';
import type { HeldEntry } from '../root-folder.ts';

/**
 * Makes everything last that was written to the volumes of these folders until now. For many files that takes a fraction of
 * the time of syncing each. Returns false where it can't be had: then each has to be synced.
 */
export async function flushVolumes(folders: readonly HeldEntry[]): Promise<boolean> {
  if (process.platform !== 'linux' || !tellsOfFailures(release())) return false;
  const volumes = new Map(folders.map(({ stats, realPath }) => [stats.dev, realPath]));
  const flushes = Array.from(volumes, ([device, folder]) => flushVolume(device, folder));
  const answers = await Promise.allSettled(flushes);
  return answers.every((answer) => answer.status === 'fulfilled' && answer.value);
}

/** Before Linux 5.8, a flush succeeds also where the disk has lost what was written. */
function tellsOfFailures(kernel: string): boolean {
  const [major = 0, minor = 0] = kernel.split('.').map((part) => Number.parseInt(part, 10));
  return major > 5 || (major === 5 && minor >= 8);
}

/** Whoever asks before a flush has begun shares it. Later it may miss what they have written. */
function flushVolume(device: number, folder: string): Promise<boolean> {
  return upcoming.getOrInsertComputed(device, () =>
    inTurn(`${device}`, async () => {
      upcoming.delete(device);
      const { type } = await statfs(folder);
      if (!flushableTypes.has(type)) return false;
      return flushers.getOrInsertComputed(device, () => startFlusher(device, folder))();
    }),
  );
}

const upcoming = new Map<number, Promise<boolean>>();
const inTurn = createKeyedQueue();

/** ext4, XFS, Btrfs and F2FS. A network drive tells of failures only when a file itself is synced. */
const flushableTypes = new Set([0xef53, 0x58465342, 0x9123683e, 0xf2f52010]);

type Flusher = () => Promise<boolean>;

const flushers = new Map<number, Flusher>();

/** How long the shell waits for more to do. */
const idleMilliseconds = 1000;

/**
 * Node.js has no call for it, and to start a program from a process with much memory takes longer than to flush. So a small
 * shell stays for a while, and starts "sync" each time.
 */
function startFlusher(device: number, folder: string): Flusher {
  const script = 'while read -r _; do if sync -f .; then echo yes; else echo no; fi; done';
  const shell = spawn('/bin/sh', ['-c', script], {
    cwd: folder,
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  shell.on('error', () => undefined);
  // It has no streams either where this process has too many files open.
  if (shell.pid === undefined) throw new Error('The shell that flushes volumes did not start.');
  let answer: ((isFlushed: boolean) => void) | undefined;
  const end = () => {
    clearTimeout(idle);
    if (flushers.get(device) === flush) flushers.delete(device);
    shell.stdin.end();
    answer?.(false);
  };
  let idle: NodeJS.Timeout | undefined;
  shell.on('close', end);
  shell.stdin.on('error', end);
  shell.stdout.on('data', (word: Buffer) => answer?.(word.toString() === 'yes\n'));

  const flush = async () => {
    const { promise, resolve } = Promise.withResolvers<boolean>();
    clearTimeout(idle);
    answer = resolve;
    shell.stdin.write('\n');
    const isFlushed = await promise;
    answer = undefined;
    idle = setTimeout(end, idleMilliseconds);
    return isFlushed;
  };
  return flush;
}
