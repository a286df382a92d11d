import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, resolve } from 'node:path';
// With the Debian package of each. "scripts/ready.mjs" installs them before the tests.
import needs from './needs.json' with { type: 'json' };

export type TestProgram = keyof typeof needs.programs;

/**
 * Whether this computer has the programs that a test starts: `test.runIf(canRun('curl'))`. CI skips no test, so that one
 * fails there where its program is missing.
 */
export function canRun(...names: readonly TestProgram[]): boolean {
  if (process.env['CI']) return true;
  return names.every(isOnPath) && (!names.includes('bwrap') || mayOpenNamespaces());
}

function isOnPath(name: string): boolean {
  const folders = (process.env['PATH'] ?? '').split(delimiter);
  return folders.some((folder) => existsSync(resolve(folder, name)));
}

/** Many containers have bubblewrap, but don't let it work. */
function mayOpenNamespaces(): boolean {
  const sandbox = ['--unshare-all', '--ro-bind', '/', '/', '--proc', '/proc', '--', 'true'];
  return spawnSync('bwrap', sandbox).status === 0;
}
