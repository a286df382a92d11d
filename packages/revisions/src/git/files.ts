// Looks at the files in Git's folder. Each save looks thousands of times, mostly at files that aren't there. The system
// answers within 3 µs, and through Node's threads the same takes 30 to 100 µs of the processor. So only what reads waits.

import { constants, lstatSync, realpathSync, statSync } from 'node:fs';
import { readFile, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { retryWhileHeldOpen } from '@zorlen/core';

export function existsAt(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return false;
  }
}

/**
 * Puts a file of Git's in its place. Two may write the same one at once, and Windows lets nobody replace what is open or
 * can only be read. Its name tells all that it holds, so the one that is there will do.
 */
export function placeObject(from: string, to: string): Promise<void> {
  const place = () =>
    rename(from, to).catch(async (error: unknown) => {
      if (!existsAt(to)) throw error;
    });
  return retryWhileHeldOpen(process.platform, place);
}

/**
 * The nearest folder above that has a repository. Sandboxes of other programs leave empty folders of that name, which Git
 * passes over.
 */
export async function repositoryAround(folder: string): Promise<string | undefined> {
  for (let above = dirname(folder); ; above = dirname(above)) {
    const place = join(above, '.git');
    const isLink = (await textAt(place)) !== undefined;
    if (isLink || existsAt(join(place, 'HEAD'))) return above;
    if (above === dirname(above)) return undefined;
  }
}

/** Returns nothing when there is no such file. A pipe is empty: nobody may ever write into it. */
export async function textAt(path: string): Promise<string | undefined> {
  if (!existsAt(path)) return undefined;
  return readFile(path, { encoding: 'utf8', flag: readWithoutWaiting }).catch(() => undefined);
}

const readWithoutWaiting = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0); // Windows has no such flag

export function realPathOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}

/** A text that changes with the file. Nobody but the system sets the time of the last change. */
export function stateAt(path: string): string | undefined {
  try {
    const found = statSync(path, { bigint: true, throwIfNoEntry: false });
    return found && `${found.ino} ${found.size} ${found.ctimeNs}`;
  } catch {
    return undefined;
  }
}
