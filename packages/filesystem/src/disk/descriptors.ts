import { existsSync, open } from 'node:fs';
import { promisify } from 'node:util';

/** Linux lets a path lead through a descriptor to the held entry, wherever that has moved to since. */
export const descriptorsAreReachable = process.platform === 'linux' && existsSync('/proc/self/fd');

export function reachOf(descriptor: number): string {
  return `/proc/self/fd/${descriptor}`;
}

/**
 * Opens a plain descriptor. Unlike a file handle it closes at once, without a turn of the system's threads,
 * which halves the time of a short look. Opening takes its turn all the same: it may have to wait for a sleeping
 * disk or a network drive.
 */
export const openDescriptor = promisify(open);

/** Holds an entry without opening it, so that no device or pipe notices. Node.js has no name for it. */
export const O_PATH = 0o10000000;

/** Lets macOS refuse a real path that has become a link anywhere on its way. */
export const O_NOFOLLOW_ANY = process.platform === 'darwin' ? 0x20000000 : 0;
