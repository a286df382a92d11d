import { lstatSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isProcessAlive } from '../process-alive.ts';

const prefix = 'qiv-shell-own-';

let hasSwept = false;

/** A folder of this process, which is removed at the latest when another one makes its own. */
export function ownFolder(): string {
  if (!hasSwept) sweep();
  hasSwept = true;
  // Its name can't be foreseen, or another user could have made it before.
  return mkdtempSync(join(tmpdir(), `${prefix}${process.pid}-`));
}

/** Removes what processes left behind that were killed. */
function sweep(): void {
  for (const name of readdirSync(tmpdir())) {
    const pid = name.startsWith(prefix) ? Number.parseInt(name.slice(prefix.length), 10) : NaN;
    if (Number.isNaN(pid) || isProcessAlive(pid)) continue;
    const folder = join(tmpdir(), name);
    try {
      // In a folder that others may change, they could put links to this user's files while it is removed.
      const { uid, mode } = lstatSync(folder);
      const isOwn = uid === process.getuid!() && (mode & 0o077) === 0;
      if (isOwn) rmSync(folder, { recursive: true, force: true });
    } catch {
      // The next process tries again.
    }
  }
}
