import { realpathSync } from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';

/** The path with its links followed, as far as there is anything yet. */
export function canonicalPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    const parent = dirname(path);
    return parent === path ? path : join(canonicalPath(parent), basename(path));
  }
}

/** Whether the path is the folder itself or lies below it. Both are absolute and resolved. */
export function isAtOrBelow(path: string, folder: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}
