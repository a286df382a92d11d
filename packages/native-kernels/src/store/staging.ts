/*
 * Gives each attempt a folder of its own, and tells later whether that attempt is over.
 * `createStaging` leaves the process id and host name in `owner.json`, which `abandoned` reads
 * back. A dead process on this host settles it at once; in other cases the age of the folder
 * decides.
 */
import { mkdir, stat, writeFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { codeOf, isPlainRecord } from '@zorlen/core';
import { readJson } from './json-file.ts';
import { abandonedAge, type StoreLayout } from './layout.ts';

/** A folder for one attempt, which tells whose it is. */
export async function createStaging(layout: StoreLayout, attemptId: string): Promise<string> {
  const folder = join(layout.staging, attemptId);
  await mkdir(folder, { recursive: true });
  const owner = { pid: process.pid, hostname: hostname(), startedAt: new Date().toISOString() };
  await writeFile(join(folder, 'owner.json'), JSON.stringify(owner));
  return folder;
}

/** Whether nobody works in the folder any more. */
export async function abandoned(folder: string, now: number): Promise<boolean> {
  const owner = await readJson(join(folder, 'owner.json')).catch(() => undefined);
  if (isPlainRecord(owner) && owner['hostname'] === hostname() && !isRunning(owner['pid'])) {
    return true;
  }
  return stat(folder).then(
    ({ mtimeMs }) => now - mtimeMs > abandonedAge,
    () => false,
  );
}

function isRunning(pid: unknown): boolean {
  try {
    // Signal 0 only asks whether the process exists. An id that is no number counts as running,
    // which leaves the decision to the age.
    return typeof pid !== 'number' || process.kill(pid, 0);
  } catch (error) {
    return codeOf(error) !== 'ESRCH'; // it may be somebody else's
  }
}
