import { mkdtempSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const PREFIX = 'qiv-tests-'; // short, because sockets lie below it and their paths have 100 bytes
const DAY_MILLISECONDS = 24 * 60 * 60 * 1000; // no run takes as long, so an older folder is of one that was killed

/**
 * Gives all tests of a run one temporary folder, which goes with all that they and their programs leave in it. Most start
 * Node.js with the same modules, so one compiles them for all.
 */
export default async function useOwnTemporaryFolder(): Promise<() => Promise<void>> {
  await removeOfKilledRuns();
  const folder = mkdtempSync(join(tmpdir(), PREFIX));
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) process.env[name] = folder;
  process.env['NODE_COMPILE_CACHE'] = join(folder, 'compiled');
  return () => remove(folder);
}

async function removeOfKilledRuns(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    if (!name.startsWith(PREFIX)) continue;
    const folder = join(tmpdir(), name);
    const { mtimeMs } = await stat(folder).catch(() => ({ mtimeMs: Infinity })); // another run has just removed it
    if (Date.now() - mtimeMs > DAY_MILLISECONDS) await remove(folder);
  }
}

async function remove(folder: string): Promise<void> {
  // A program that is still ending may write once more. What it leaves goes with the next day's run.
  await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
}
