/*
 * Gives processes, folders and the running system identities that can be written down and compared
 * later. A pid alone may be given to another process, so its start time goes with it; a folder is
 * known by device and inode, and a boot by a text from the system. Processes are looked up through
 * a table that the caller supplies, and the identity of this process is kept after it was first
 * found.
 */
import { execFile } from 'node:child_process';
import { lstat, readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { ProcessTable, ReadProcessTable } from '@zorlen/contained-processes';
import { z } from 'zod';

/** A process, also after its id was given to another one. */
export const processIdentitySchema = z.object({ pid: z.int().min(2), started: z.string().min(1) });
export type ProcessIdentity = z.infer<typeof processIdentitySchema>;

export const folderIdentitySchema = z.object({ device: z.string(), inode: z.string() });
export type FolderIdentity = z.infer<typeof folderIdentitySchema>;

export async function identityOf(folder: string): Promise<FolderIdentity> {
  // lstat doesn't follow a link, so a link to a folder is refused. bigint keeps inode numbers
  // above 2^53 exact.
  const stats = await lstat(folder, { bigint: true });
  if (!stats.isDirectory() || stats.uid !== BigInt(process.getuid!())) {
    throw new Error('Shell custody root must be an owned physical directory.');
  }
  return { device: String(stats.dev), inode: String(stats.ino) };
}

/** Names the time since the computer was started. No process outlives it. */
export async function bootIdentity(): Promise<string> {
  switch (process.platform) {
    case 'linux':
      return (await readFile('/proc/sys/kernel/random/boot_id', 'utf8')).trim();
    case 'darwin':
      return darwinBootTime();
    default:
      throw new Error('Shell custody boot identity is unavailable.');
  }
}

async function darwinBootTime(): Promise<string> {
  const asked = promisify(execFile)('/usr/sbin/sysctl', ['-n', 'kern.boottime'], {
    timeout: 1000,
    killSignal: 'SIGKILL',
    maxBuffer: 4096,
    env: { PATH: '/usr/bin:/bin', LC_ALL: 'C' },
  });
  const { stdout } = await asked.catch((cause: unknown) => {
    throw new Error('Shell custody boot observation failed.', { cause });
  });
  // A text such as "{ sec = 1700000000, usec = 0 }" passes; empty output throws, or two boots
  // would look alike.
  if (!/sec = \d/.test(stdout)) throw new Error('Shell custody boot identity is unrecognised.');
  return stdout.trim();
}

/** Who a process is. Nothing when it has ended. */
export function identify(table: ProcessTable, pid: number): ProcessIdentity | undefined {
  const row = table.find((one) => one.pid === pid);
  // The schema wants a pid of 2 or more and a start time, so a record with less couldn't be read
  // back.
  if (pid < 2 || !row || row.zombie || row.started === '') return undefined;
  return { pid, started: row.started };
}

let self: ProcessIdentity | undefined;

export async function selfIdentity(table: ReadProcessTable): Promise<ProcessIdentity> {
  if (self) return self;
  const row = (await table()).find(({ pid }) => pid === process.pid);
  if (!row?.started) throw new Error('Shell custody owner creation identity is unavailable.');
  self = { pid: row.pid, started: row.started };
  return self;
}
