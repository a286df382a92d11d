import { mkdtempSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const PREFIX = 'qiv-sockets-';

/** The socket of the process that made the folder. */
export const OWNER = 'owner';

/** A folder for sockets that only this user may enter. It is in the temporary one, because a socket's path has 100 bytes. */
export function makeSocketFolder(): string {
  return mkdtempSync(join(tmpdir(), PREFIX));
}

/** Removes what killed processes left behind. */
export async function sweepSocketFolders(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    if (!name.startsWith(PREFIX)) continue;
    const folder = join(tmpdir(), name);
    if (await isDeserted(join(folder, OWNER))) await rm(folder, { recursive: true, force: true });
  }
}

function isDeserted(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => {
      socket.destroy();
      resolve(false);
    });
    socket.once('error', ({ code }: NodeJS.ErrnoException) => resolve(code === 'ECONNREFUSED'));
  });
}
