import { chmodSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isProcessAlive } from '../process-alive.ts';

/** A folder in which this user's processes have folders of their own, named after their ids. */
export function ownCheckRoot(root = join(tmpdir(), `qiv-shell-own-${process.getuid?.()}`)): string {
  mkdirSync(root, { recursive: true, mode: 0o700 });
  const stats = lstatSync(root);
  if (!stats.isDirectory() || stats.uid !== process.getuid!()) {
    throw new Error(`${root} is not this user's own folder`);
  }
  if ((stats.mode & 0o777) !== 0o700) chmodSync(root, 0o700);
  for (const name of readdirSync(root)) {
    const [pid = ''] = name.split('-', 1);
    if (/^[1-9]\d*$/.test(pid) && isProcessAlive(Number(pid))) continue;
    try {
      rmSync(join(root, name), { recursive: true, force: true });
    } catch {
      // The next process tries again.
    }
  }
  return root;
}

/** A folder of this process, which is removed at the latest after the process has ended. */
export function ownFolder(): string {
  return mkdtempSync(join(ownCheckRoot(), `${process.pid}-`));
}
