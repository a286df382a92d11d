import { mkdtempSync, writeFileSync } from 'node:fs';
import { lstat, readdir, readFile, rm, stat } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { newSocketAddress } from './process-sockets.ts';

const PREFIX = 'qiv-sockets-';
const START_MILLISECONDS = 60_000; // a folder without its owner's socket may be quite new

/** The socket of the process that made the folder. On Windows, where sockets lie in no folder, a file with its address. */
const OWNER = 'owner';

/**
 * A folder for sockets that only this user may enter, and the address where its owner is to listen. It is in the
 * temporary one, because a socket's path has 100 bytes.
 */
export function makeSocketFolder(): { readonly folder: string; readonly address: string } {
  const folder = mkdtempSync(join(tmpdir(), PREFIX));
  const address = newSocketAddress(folder, OWNER);
  if (process.platform === 'win32') writeFileSync(join(folder, OWNER), address);
  return { folder, address };
}

/** Removes what processes left behind that were killed or crashed. */
export async function sweepSocketFolders(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    if (!name.startsWith(PREFIX)) continue;
    const folder = join(tmpdir(), name);
    if ((await isOwn(folder)) && (await isDeserted(folder))) {
      await rm(folder, { recursive: true, force: true });
    }
  }
}

/**
 * Whether the folder is one that only this user may change. Everybody can make folders of this name in the temporary
 * one, and put links to somebody's files there while they are being removed.
 */
async function isOwn(folder: string): Promise<boolean> {
  if (!process.getuid) return true; // on Windows each user has a temporary folder
  const stats = await lstat(folder);
  return stats.isDirectory() && stats.uid === process.getuid() && (stats.mode & 0o077) === 0;
}

async function isDeserted(folder: string): Promise<boolean> {
  const code = await failureToDial(folder);
  if (code !== 'ENOENT') return code === 'ECONNREFUSED';
  const { mtimeMs } = await stat(folder);
  return Date.now() - mtimeMs > START_MILLISECONDS;
}

async function failureToDial(folder: string): Promise<string | undefined> {
  const owner = join(folder, OWNER);
  const { promise: failure, resolve } = Promise.withResolvers<string | undefined>();
  const fail = ({ code }: NodeJS.ErrnoException) => resolve(code);
  try {
    const address = process.platform === 'win32' ? await readFile(owner, 'utf8') : owner;
    const socket = connect(address, () => resolve(undefined)).once('error', fail);
    void failure.then(() => socket.destroy());
  } catch (error) {
    fail(error as NodeJS.ErrnoException);
  }
  return failure;
}
