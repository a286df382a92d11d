import { lstat, realpath } from 'node:fs/promises';
import { dirname, isAbsolute, relative, sep } from 'node:path';
import { isNotFoundError } from '../errors.ts';

export interface RealLocation {
  /** The real path of the entry, or of its nearest ancestor that exists. */
  readonly existing: string;
  /** What is missing below that, "" when the entry itself exists. */
  readonly missing: string;
}

/** Where an absolute path leads once every link on its way is followed. A link that leads nowhere fails. */
export async function locate(path: string): Promise<RealLocation> {
  try {
    return { existing: await realpath(path), missing: '' };
  } catch (error) {
    if (!isNotFoundError(error)) throw error;
  }
  const nearest = await nearestExistingPath(path);
  return { existing: await realpath(nearest), missing: relative(nearest, path) };
}

/** The path itself or its nearest ancestor that exists. Links count as entries and are not followed. */
async function nearestExistingPath(path: string): Promise<string> {
  try {
    await lstat(path);
    return path;
  } catch (error) {
    const parent = dirname(path);
    if (!isNotFoundError(error) || parent === path) throw error;
    return nearestExistingPath(parent);
  }
}

/** The way from a folder to a path at or below it, with "/" between segments; nothing for any other path. */
export function pathWithin(folder: string, path: string): string | undefined {
  const way = relative(folder, path);
  if (way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way)) return undefined;
  return sep === '/' ? way : way.replaceAll(sep, '/');
}
