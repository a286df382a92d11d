/*
 * Answers false for a path outside the root, and true only after the exact location and the
 * ownership of the image and its ancestors have been checked.
 */
import { lstatSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { LinuxInstallationLayout } from '../identity/artifacts.ts';

/** Whether the system's package manager put the image there. Throws for one that only looks like it. */
export function isManagedAppImage(
  path: string,
  { root, executable }: Pick<LinuxInstallationLayout, 'executable' | 'root'>,
  version: string,
): boolean {
  if (!path.startsWith(`${root}/`)) return false;
  if (path !== join(root, 'releases', version, executable) || realpathSync(path) !== path) {
    throw new Error('Managed AppImage is outside its canonical immutable generation');
  }
  // Climbs up to `/`, which is its own parent, because whoever can write to an ancestor can swap
  // what lies below. Mode 0o755 passes; 0o775 fails on the group's write bit.
  for (let entry = path; ; entry = dirname(entry)) {
    const stats = lstatSync(entry);
    const isRightKind = entry === path ? stats.isFile() : stats.isDirectory();
    if (!isRightKind || stats.uid !== 0 || (stats.mode & 0o22) !== 0) {
      throw new Error('Managed AppImage and ancestors must be root-owned and not user-writable');
    }
    if (entry === dirname(entry)) return true;
  }
}
