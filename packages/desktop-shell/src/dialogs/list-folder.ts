import { existsSync } from 'node:fs';
import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { FolderListing } from '../pages/protocol.ts';

export async function listFolder(path: string): Promise<FolderListing> {
  const folder = folderAt(path);
  // The way up leads on where the folder is on a disk that is away, or not made yet.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const names = (wanted: (entry: Dirent) => boolean) =>
    entries
      .filter((entry) => wanted(entry) && !entry.name.startsWith('.'))
      .map((entry) => entry.name)
      .toSorted((a, b) => a.localeCompare(b));
  return {
    path: folder,
    parent: dirname(folder),
    folders: names((entry) => entry.isDirectory()),
    files: names((entry) => entry.isFile()),
  };
}

/**
 * The folder that a person means who types this, as in a shell in their home folder. What they paste may have spaces or
 * quotes around it, or be an address.
 */
export function folderAt(typed: string): string {
  const path = existsSync(typed) ? typed : typed.trim().replace(/^(["'])(.+)\1$/, '$2');
  if (path.startsWith('file:///')) return fileURLToPath(path);
  return resolve(homedir(), path.replace(/^~(?=\/|$)/, homedir()));
}
