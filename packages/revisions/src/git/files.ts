import { constants } from 'node:fs';
import { lstat, readFile, realpath, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';

export async function existsAt(path: string): Promise<boolean> {
  return (await lstat(path).catch(() => undefined)) !== undefined;
}

/** The nearest folder above that has a repository. */
export async function repositoryAround(folder: string): Promise<string | undefined> {
  for (let above = dirname(folder); ; above = dirname(above)) {
    if (await existsAt(join(above, '.git'))) return above;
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

/** A text that changes with the file. Nobody but the system sets the time of the last change. */
export async function stateAt(path: string): Promise<string | undefined> {
  const found = await stat(path, { bigint: true }).catch(() => undefined);
  return found && `${found.ino} ${found.size} ${found.ctimeNs}`;
}
