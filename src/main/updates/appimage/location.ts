import { lstatSync, realpathSync, statfsSync } from 'node:fs';
import { dirname, isAbsolute, resolve } from 'node:path';
import { ownedRegularFile } from './image-file.ts';

/** Where a rename is atomic and a lock holds off all others, by the numbers that Linux gives them. */
const localFilesystems: ReadonlySet<number> = new Set([
  0xef53, // ext2 to ext4
  0x9123683e, // Btrfs
  0x58465342, // XFS
  0xf2f52010, // F2FS
  0xca451a4e, // bcachefs
  0x2fc12fc1, // ZFS
  0x794c7630, // overlay
  0x01021994, // tmpfs
]);

/** Gives the path of an image that may be replaced where it is, or tells why it can't. */
export function validateAppImageLocation(current: string): string {
  if (process.platform !== 'linux' || !isRealPath(current)) {
    throw new Error('AppImage updates require the real absolute outer image path on Linux');
  }
  ownedRegularFile(current);
  const folder = lstatSync(dirname(current));
  if (!folder.isDirectory() || folder.uid !== process.getuid!() || (folder.mode & 0o22) !== 0) {
    throw new Error('AppImage update directory must be owned by this user and not shared writable');
  }
  if (!localFilesystems.has(statfsSync(dirname(current)).type)) {
    throw new Error('AppImage in-place updates require a supported local filesystem');
  }
  return current;
}

function isRealPath(path: string): boolean {
  return isAbsolute(path) && resolve(path) === path && realpathSync(path) === path;
}
