// Windows paths as text, without a look at the disk.

import { win32 } from 'node:path';

/** A text that is equal for all spellings of a path. */
export function foldWindowsPath(path: string): string {
  return win32.normalize(path).toLowerCase();
}

/**
 * Whether a path begins at a drive or a share. A path from the root of "the current drive" isn't, nor are those of
 * devices.
 */
export function isAbsoluteWindowsPath(path: string): boolean {
  return /^(?:[a-z]:|\\\\[^\\/?.][^\\/]*\\[^\\/]+)[\\/]/i.test(path) && !path.includes('\0');
}

/** Whether a path is the folder itself or lies below it. */
export function liesWithinWindows(path: string, folder: string): boolean {
  const way = win32.relative(folder, path); // in any letter case
  return way !== '..' && !way.startsWith('..\\') && !win32.isAbsolute(way);
}
