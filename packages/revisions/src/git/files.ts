import { constants } from 'node:fs';
import { lstat, readFile, realpath, rename, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { retryWhileHeldOpen } from '@zorlen/core';

export async function existsAt(path: string): Promise<boolean> {
  return (await lstat(path).catch(() => undefined)) !== undefined;
}

/**
 * Puts a file of Git's in its place. Two may write the same one at once, and Windows lets nobody replace what is open or
 * can only be read. Its name tells all that it holds, so the one that is there will do.
 */
export function placeObject(from: string, to: string): Promise<void> {
  const place = () =>
    rename(from, to).catch(async (error: unknown) => {
      if (!(await existsAt(to))) throw error;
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
    if (isLink || (await existsAt(join(place, 'HEAD')))) return above;
    if (above === dirname(above)) return undefined;
  }
}

/** Returns nothing when there is no such file. A pipe is empty: nobody may ever write into it. */
export async function textAt(path: string): Promise<string | undefined> {
  return readFile(path, { encoding: 'utf8', flag: readWithoutWaiting }).catch(() => undefined);
}

const readWithoutWaiting = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0); // Windows has no such flag

export async function realPathOf(path: string): Promise<string> {
  return realpath(path).catch(() => path);
}

/** Whether both paths lead to the same folder or file, as where a disk is mounted twice. */
export async function isSamePlace(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all(
    [one, other].map((path) => stat(path, { bigint: true }).catch(() => undefined)),
  );
  return first !== undefined && first.dev === second?.dev && first.ino === second.ino;
}

/** A text that changes with the file. Nobody but the system sets the time of the last change. */
export async function stateAt(path: string): Promise<string | undefined> {
  const found = await stat(path, { bigint: true }).catch(() => undefined);
  return found && `${found.ino} ${found.size} ${found.ctimeNs}`;
}
